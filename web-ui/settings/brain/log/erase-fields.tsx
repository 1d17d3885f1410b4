import { Field } from "../../../kit/field.js";
import { Input } from "../../../kit/input.js";
import { eraseCaveats, sourceSentence } from "./removal-texts.js";

interface EraseFieldsProps {
  count: number;
  /** How many of the entries didn't come from an email or document. */
  bare: number;
  word: string;
  onWord: (word: string) => void;
}

/** Explains what erasing does and doesn't do, and asks the user to confirm it by typing a word. */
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
