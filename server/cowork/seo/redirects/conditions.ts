import { tryablePattern } from "./patterns.js";

/** A condition for the next rule in an Apache file. */
export interface Condition {
  isOnHost: boolean;
  pattern: string;
  ignoresCase: boolean;
  /** Whether this condition and the next one are joined with "or". */
  isEither: boolean;
}

export function readCondition([subject = "", pattern = "", ...rest]: readonly string[]): Condition {
  const flags = rest.join("").replace(/[[\]]/g, "").toLowerCase().split(",");
  return {
    isOnHost: /^%\{(?:HTTP_HOST|SERVER_NAME)\}$/i.test(subject),
    pattern,
    ignoresCase: flags.includes("nc") || flags.includes("nocase"),
    isEither: flags.includes("or") || flags.includes("ornext"),
  };
}

/** Whether a condition holds. Null if we can't know that, for example because it depends on the request. */
type Answer = boolean | null;

/** Whether a rule with these conditions applies to visitors of the site, with or without "www.". */
export function applyToSite(conditions: readonly Condition[], siteHost: string | null): Answer {
  if (conditions.length === 0) return true;
  const answers = [siteHost, siteHost && `www.${siteHost}`].map((host) => hold(conditions, host));
  return either(answers);
}

function hold(conditions: readonly Condition[], host: string | null): Answer {
  const groups: Answer[][] = [[]];
  for (const condition of conditions) {
    groups.at(-1)?.push(holds(condition, host));
    if (!condition.isEither) groups.push([]);
  }
  const answers = groups.filter((group) => group.length > 0).map(either);
  return answers.includes(false) ? false : answers.includes(null) ? null : true;
}

const either = (answers: readonly Answer[]): Answer =>
  answers.includes(true) ? true : answers.includes(null) ? null : false;

function holds({ isOnHost, pattern, ignoresCase }: Condition, host: string | null): Answer {
  if (!isOnHost || host === null) return null;
  const isNegated = pattern.startsWith("!");
  const text = isNegated ? pattern.slice(1) : pattern;
  if (text.startsWith("=")) return (text.slice(1) === host) !== isNegated;
  const expression = tryablePattern(text, { ignoresCase });
  return expression && expression.test(host) !== isNegated;
}
