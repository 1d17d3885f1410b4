/*
 * Lets the user try a JavaScript regular expression on a test text. The panel holds pattern,
 * flags, text and replacement as state and passes them to useRegexResult, whose result comes back
 * later through a re-render. Result then shows either the error or the number of matches, the
 * marked text and the groups. Until a new result arrives the hook returns the previous one, so the
 * offsets being drawn can belong to an earlier text than the one in the field.
 */
import { type ReactNode, useState } from "react";
import { Button } from "../../../kit/button.js";
import { counted } from "../../../kit/counted.js";
import { Failure } from "../../../kit/failure.js";
import { Input, Textarea } from "../../../kit/input.js";
import { SECRET } from "../../../shell/kept-texts.js";
import { useTypedText } from "../../../shell/unsent-text.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { takeSelection } from "../from-editor.js";
import { useRegexResult } from "./regex-runner.js";
import type { RegexMatch, RegexResult } from "./run-regex.js";

/**
 * The flags that can be switched on, each with the tooltip of its button.
 */
const FLAGS = [
  ["g", "All matches"],
  ["i", "Ignore case"],
  ["m", "^ and $ per line"],
  ["s", ". matches newlines"],
  ["u", "Unicode"],
] as const;
/**
 * Limits how much text is drawn with marks. Matches further on still count towards the number
 * shown.
 */
const MAX_MARKED_CHARS = 20_000;
/**
 * Limits the list of groups, because a result can hold up to 1,000 matches.
 */
const MAX_LISTED = 100;
/**
 * A zero-width space, which gives the mark of an empty match some content.
 */
const NOTHING = "\u200b";

export function RegexTesterPanel({ editor }: { editor: EditorAccess }) {
  const [pattern, setPattern] = useTypedText(`regex pattern${SECRET}`, "");
  // Flags are appended in the order of the clicks, so this can become "gi" or "ig". Both mean the
  // same to RegExp.
  const [flags, setFlags] = useState("g");
  const [text, setText] = useTypedText(`regex text${SECRET}`, "");
  const [replacement, setReplacement] = useTypedText(`regex replacement${SECRET}`, "");
  // The hook leaves an empty replacement out of the request. The result's replaced text is then
  // null, and the read-only field at the bottom stays hidden.
  const result = useRegexResult({ pattern, flags, text, replacement });
  return (
    <div className="flex flex-col gap-3 p-3">
      <p className="text-label text-muted">
        JavaScript regular expressions. PHP's preg functions use PCRE, which differs in places.
      </p>
      <div className="flex items-center gap-1 font-mono">
        /
        <Input
          aria-label="Pattern"
          placeholder="pattern"
          spellCheck={false}
          value={pattern}
          onChange={(event) => setPattern(event.target.value)}
        />
        /{flags}
      </div>
      <div className="flex gap-1.5">
        {FLAGS.map(([flag, title]) => (
          <Button
            key={flag}
            type="button"
            size="sm"
            title={title}
            aria-pressed={flags.includes(flag)}
            onClick={() => setFlags(flags.includes(flag) ? flags.replace(flag, "") : flags + flag)}
            className="font-mono"
          >
            {flag}
          </Button>
        ))}
      </div>
      <div className="flex items-center gap-2">
        <span className="mr-auto text-label font-medium text-muted">Test text</span>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          onClick={() => setText(takeSelection(editor) ?? text)}
        >
          From selection
        </Button>
      </div>
      <Textarea
        rows={4}
        aria-label="Test text"
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
        className="font-mono text-label"
      />
      {result && <Result result={result} text={text} />}
      <Input
        aria-label="Replacement"
        placeholder="Replace with ($1, $<name>)"
        spellCheck={false}
        value={replacement}
        onChange={(event) => setReplacement(event.target.value)}
        className="font-mono"
      />
      {result?.replaced != null && (
        <Textarea
          readOnly
          rows={4}
          aria-label="Replaced text"
          value={result.replaced}
          className="font-mono text-label"
        />
      )}
    </div>
  );
}

/**
 * An error hides everything else, since a failed result has no matches to show.
 */
function Result({ result, text }: { result: RegexResult; text: string }) {
  const { error, matches, truncated } = result;
  if (error) return <Failure>{error}</Failure>;
  const count = matches.length;
  // A truncated result holds exactly 1,000 matches, so this reads "1000+ matches" instead of
  // claiming a total.
  const words = truncated ? `${count}+ matches` : counted(count, "match", "matches");
  return (
    <>
      <p className="text-label text-muted">{count === 0 ? "No match." : words}</p>
      {count > 0 && (
        <section
          aria-label="Matches in the text"
          className="max-h-48 overflow-auto rounded-control border border-hairline p-2 font-mono text-label whitespace-pre-wrap wrap-anywhere"
        >
          {highlightMatches(text.slice(0, MAX_MARKED_CHARS), matches)}
        </section>
      )}
      {matches.some(({ groups }) => groups.length > 0) && (
        <ul className="max-h-48 overflow-auto font-mono text-label">
          {matches.slice(0, MAX_LISTED).map((match) => (
            <li key={match.start} className="border-b border-hairline py-1 wrap-anywhere">
              {match.text} <span className="text-muted">{groupsText(match)}</span>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * A named group appears twice, by number and by name. Groups "" and "b", the second one named x,
 * become "$1= $2=b x=b".
 */
function groupsText({ groups, named }: RegexMatch): string {
  const numbered = groups.map((value, index) => `$${index + 1}=${value}`);
  return [...numbered, ...Object.entries(named).map(([name, value]) => `${name}=${value}`)].join(" ");
}

/** Marks the matches in a text. An empty match becomes a mark without width. */
function highlightMatches(text: string, matches: readonly RegexMatch[]): ReactNode[] {
  const parts: ReactNode[] = [];
  // The end of the last marked match, from which unmarked text continues. For a* on "baa" the
  // matches 0-0, 1-3 and 3-3 give an empty mark, "b", a mark around "aa" and another empty mark.
  let at = 0;
  for (const { start, end } of matches) {
    // A match can end past this text, either because the text was cut at the limit or because the
    // result is for a longer, earlier text. Matches come in ascending order, so the later ones
    // don't fit either.
    if (end > text.length) break;
    parts.push(text.slice(at, start));
    parts.push(
      <mark key={start} className="rounded-[2px] bg-warn/40 text-ink">
        {text.slice(start, end) || NOTHING}
      </mark>,
    );
    at = end;
  }
  return [...parts, text.slice(at)];
}
