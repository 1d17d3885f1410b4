/*
 * Turns an account's conversion actions into a ranked list of findings. Six independent checks
 * each take the full list and return their own findings, and `auditConversions` joins these and
 * orders them by severity. Two word patterns, applied to names and categories, tell steps from
 * outcomes for the checks that need the difference. Nothing here keeps state, so the order of the
 * checks matters only for the order of findings that are equally severe. `describeAudit` condenses
 * the result to one sentence.
 */
import type { ConversionAction, ConversionFinding } from "../../../../common/ads/conversions.js";

/**
 * Matches whole words only, so "Research" doesn't count as a search. The optional spaces accept
 * both "pageview" and "page view".
 */
const STEP =
  /\b(?:page\s?views?|view\s?items?|view\s?contents?|website\s?visits?|scrolls?|sessions?|search(?:es)?|add\s?to\s?cart|begin\s?checkout|add\s?payment)\b/i;
/** Google Ads names its goals in the plural, such as "Purchases". */
const OUTCOME = /\b(?:purchase|lead|submit|sign\s?up|subscribe|booking)s?\b/i;

/**
 * A step, such as adding to the cart, dominates the reported rates if it has more than this many times the conversions
 * of the largest outcome.
 */
const DOMINATES_BY = 20;

/**
 * Worst first: `auditConversions` reports the findings in this order.
 */
const SEVERITIES = ["high", "medium", "low"] as const;

/**
 * Finds problems with an account's conversion actions, such as purchases that are counted twice. The worst come first.
 */
export function auditConversions(actions: readonly ConversionAction[]): ConversionFinding[] {
  // Without this, `withoutTarget` would report an empty list as an account that has no Primary
  // action.
  if (actions.length === 0) return [];
  const findings = [
    ...countedTwice(actions),
    ...stepsAsOutcomes(actions),
    ...dominatingSteps(actions),
    ...silentActions(actions),
    ...withoutTarget(actions),
    ...fractions(actions),
  ];
  // Within one severity, the findings stay in the order of the checks above. Findings with a
  // severity that `SEVERITIES` doesn't list would be lost.
  return SEVERITIES.flatMap((severity) => findings.filter((finding) => finding.severity === severity));
}

const numberText = (value: number) => (Number.isInteger(value) ? String(value) : value.toFixed(2));
const plural = (count: number) => (count === 1 ? "" : "s");
const namesOf = (actions: readonly ConversionAction[]) => actions.map(({ name }) => name);
/**
 * Replaces underscores and hyphens with spaces, so that the patterns above find their words in names like
 * "add_to_cart".
 */
const wordsOf = (name: string) => name.replace(/[_-]+/g, " ");
/**
 * The name or the category is enough, so an action named "Purchase" in the category "Page view" is
 * a step.
 */
const isStep = ({ name, category }: ConversionAction) =>
  STEP.test(wordsOf(name)) || STEP.test(wordsOf(category));
const isOutcome = (name: string) => OUTCOME.test(wordsOf(name));

/**
 * Reports Primary actions that share a category, ignoring case, if the category is an outcome or
 * all of their names are. Two actions with 30 and 20 conversions under "Purchases" give a sum of
 * 50 and a largest of 30. "Purchase" and "Newsletter" under "Other" give nothing, because only one
 * of the names is an outcome.
 */
function countedTwice(actions: readonly ConversionAction[]): ConversionFinding[] {
  const groups = new Map<string, ConversionAction[]>();
  for (const action of actions.filter(({ primary }) => primary)) {
    const key = action.category.trim().toLowerCase();
    groups.set(key, [...(groups.get(key) ?? []), action]);
  }
  return [...groups].flatMap(([category, group]) => {
    const [first] = group;
    // A group holds at least one action, so the length decides. The check of `first` only narrows
    // its type.
    if (!first || group.length < 2) return [];
    if (!isOutcome(category) && !group.every(({ name }) => isOutcome(name))) return [];
    const sum = group.reduce((total, { conversions }) => total + conversions, 0);
    const largest = group.reduce((most, action) => (action.conversions > most.conversions ? action : most));
    const detail = `${group.length} Primary actions share the "${first.category}" category and together report ${numberText(sum)} conversions. If they track the same event, every reported number is inflated and bidding is optimising to the sum. The largest alone is ${numberText(largest.conversions)}.`;
    return [{ severity: "high", rule: "double-counted-outcome", detail, actions: namesOf(group) }];
  });
}

function stepsAsOutcomes(actions: readonly ConversionAction[]): ConversionFinding[] {
  return actions
    .filter((action) => action.primary && isStep(action))
    .map(({ name, conversions }) => ({
      severity: "high",
      rule: "step-as-conversion",
      detail: `"${name}" is a step on the way to a sale, not a sale, and it is Primary. Bidding is being taught to buy ${numberText(conversions)} of these.`,
      actions: [name],
    }));
}

function dominatingSteps(actions: readonly ConversionAction[]): ConversionFinding[] {
  // Whatever isn't a step counts as an outcome here, even if `OUTCOME` doesn't match it.
  const outcomes = actions.filter((action) => !isStep(action)).map(({ conversions }) => conversions);
  // The 0 keeps `Math.max` from returning -Infinity if all actions are steps.
  const largest = Math.max(0, ...outcomes);
  // With a largest outcome of 0, a step with a single conversion would already be over the limit.
  if (largest === 0) return [];
  // Primary steps are left to `stepsAsOutcomes`, so no action gets both findings. If the largest
  // outcome is 10, a step is reported from just above 200 conversions.
  return actions
    .filter((action) => !action.primary && isStep(action) && action.conversions > DOMINATES_BY * largest)
    .map(({ name, conversions }) => ({
      severity: "medium",
      rule: "step-dominates-reporting",
      detail: `"${name}" reports ${numberText(conversions)}, more than twenty times the largest real outcome. It is Secondary so it is not driving bidding, but it dominates every conversion-rate figure anybody reads.`,
      actions: [name],
    }));
}

function silentActions(actions: readonly ConversionAction[]): ConversionFinding[] {
  const silent = actions.filter(({ conversions }) => conversions === 0);
  if (silent.length === 0) return [];
  const primary = silent.filter((action) => action.primary).length;
  const what = `${silent.length} action${plural(silent.length)} recorded nothing in this window`;
  const rest =
    primary > 0
      ? `, and ${primary} of them ${primary === 1 ? "is" : "are"} Primary. A Primary action firing zero times is either broken or should not be Primary.`
      : ". Either they are not firing, or nobody needs them.";
  // One silent Primary action raises the finding for the whole group to medium.
  const severity = primary > 0 ? "medium" : "low";
  return [{ severity, rule: "recording-nothing", detail: what + rest, actions: namesOf(silent) }];
}

function withoutTarget(actions: readonly ConversionAction[]): ConversionFinding[] {
  if (actions.some(({ primary }) => primary)) return [];
  const detail =
    "No action is Primary, so bidding has nothing to optimise toward and the account is spending without a target.";
  return [{ severity: "high", rule: "no-primary-action", detail, actions: [] }];
}

function fractions(actions: readonly ConversionAction[]): ConversionFinding[] {
  // A single figure such as 12.5 is enough to report the account.
  if (actions.every(({ conversions }) => Number.isInteger(conversions))) return [];
  const detail =
    "Conversions are fractional, so data-driven attribution is splitting credit across touchpoints. Not a fault, but these are not countable events and any before-and-after comparison has to hold the attribution model and the window constant.";
  return [{ severity: "low", rule: "fractional-attribution", detail, actions: [] }];
}

export function describeAudit(findings: readonly ConversionFinding[]): string {
  const total = findings.length;
  if (total === 0) return "Nothing wrong that this can see.";
  const high = findings.filter(({ severity }) => severity === "high").length;
  return high > 0
    ? `${high} thing${plural(high)} changing the numbers today, ${total} in total.`
    : `${total} thing${plural(total)} worth tidying.`;
}
