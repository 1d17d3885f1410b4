/*
 * Renders what was found on the web and which editing passes a text went through. Both sections
 * accept a value of unknown format, keep the entries they can read, and render nothing if none are
 * left. Errors are shown next to the partial results instead of replacing them.
 */
import { textOf } from "../../../common/json.js";
import { Section } from "../section.js";
import { Bullets, SafeLink } from "./content-parts.js";
import { recordOf, recordsOf, textsOf } from "./output-fields.js";

export function ResearchSection({ research }: { research: unknown }) {
  const { findings, gaps, error } = recordOf(research);
  const pages = new Map<string, string[]>();
  // Groups the points by page, in the order in which the pages first occur. Points "One" and "Two"
  // with the same address become one link with two bullets. An entry without an address or a point
  // is skipped.
  for (const { url, point } of recordsOf(findings)) {
    const [address, said] = [textOf(url), textOf(point)];
    if (address && said) pages.set(address, [...(pages.get(address) ?? []), said]);
  }
  const [missing, problem] = [textsOf(gaps), textOf(error)];
  // Gaps or an error are worth showing even if no page was usable.
  if (pages.size === 0 && missing.length === 0 && !problem) return null;
  return (
    <Section title="Research">
      {[...pages].map(([url, points]) => (
        <div key={url} className="wrap-anywhere">
          <SafeLink url={url}>{url}</SafeLink>
          <Bullets texts={points} />
        </div>
      ))}
      {missing.length > 0 && (
        <div>
          <p>Not covered by anyone</p>
          <Bullets texts={missing} />
        </div>
      )}
      {problem && <p className="text-blocked">{problem}</p>}
    </Section>
  );
}

export function EditingPassesSection({ passes }: { passes: unknown }) {
  // A pass is identified to the reader by its name, so a nameless one is dropped along with its
  // changes and its error.
  const made = recordsOf(passes).filter(({ pass }) => textOf(pass) !== "");
  if (made.length === 0) return null;
  return (
    <Section title="Editing passes">
      {made.map(({ pass, changes, error }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: passes never move.
        <div key={at}>
          <p>{textOf(pass)}</p>
          <Bullets texts={textsOf(changes)} />
          {textOf(error) && <p className="text-blocked">{textOf(error)}</p>}
        </div>
      ))}
    </Section>
  );
}
