import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { eraseCaveats, sourceSentence } from "./removal-texts.js";

interface EraseFieldsProps {
  count: number;
  /** How many of them came from no mail or document. */
  bare: number;
  word: string;
  onWord: (word: string) => void;
}

/** What an erase does and doesn't do, and the word without which it does nothing. */
export function EraseFields({ count, bare, word, onWord }: EraseFieldsProps) {
  return (
    <>
      <ul className="flex list-disc flex-col gap-1 pl-5 text-muted">
        {[sourceSentence(count, bare), ...eraseCaveats].map((sentence) => (
          <li key={sentence}>{sentence}</li>
        ))}
      </ul>
      <Field label="Type erase to go on">
        <Input autoComplete="off" value={word} onChange={(event) => onWord(event.target.value)} />
      </Field>
    </>
  );
}
