import type { Card } from "../../../common/records/board.js";
import type { CardChanges } from "./board-store.js";
import { CARD_FIELDS, type CardFieldName, copiedFields, fieldNames, isFilled } from "./card-fields.js";

const LATER_FIELDS = fieldNames.filter((name) => CARD_FIELDS[name].cloud === "later");
const FIRST_FIELDS = fieldNames.filter((name) => CARD_FIELDS[name].cloud === "new" && name !== "id");
/** Fields that change when a card moves to another column. */
const COLUMN_FIELDS: readonly CardFieldName[] = ["inProgressSince", "trashedAt"];

/**
 * Returns the fields of a card that the cloud should get. If the card was changed here later than in the cloud, these
 * are all fields that differ, otherwise only those that the cloud lacks.
 */
export function differencesOf(card: Readonly<Card>, there: Readonly<Card>, isNew: boolean): Partial<Card> {
  const isLacking = (name: CardFieldName) => isFilled(card[name]) && !isFilled(there[name]);
  const isOther = (name: CardFieldName) =>
    card[name] !== undefined &&
    (isFilled(card[name]) || isFilled(there[name])) &&
    JSON.stringify(card[name]) !== JSON.stringify(there[name]);
  const isNewerHere = !isNew && Date.parse(card.updatedAt) > Date.parse(there.updatedAt);
  const names = isNewerHere
    ? [...FIRST_FIELDS, ...LATER_FIELDS, ...COLUMN_FIELDS].filter(isOther)
    : [...LATER_FIELDS, ...(isNew ? COLUMN_FIELDS : [])].filter(isLacking);
  return Object.fromEntries(names.map((name) => [name, card[name]]));
}

const isAlike = (one: unknown, other: unknown) =>
  (!isFilled(one) && !isFilled(other)) || JSON.stringify(one) === JSON.stringify(other);

/**
 * Returns what was changed here since the cloud had the card as `began`. If a colleague has changed the same field in
 * the cloud, the version of the card that was changed last wins.
 */
export function changesSince(
  began: Readonly<Card>,
  card: Readonly<Card>,
  there: Readonly<Card>,
): Partial<Card> {
  // The card here is older than the cloud's earlier version, so it wasn't changed here.
  if (Date.parse(card.updatedAt) < Date.parse(began.updatedAt)) return {};
  const isNewerHere = Date.parse(card.updatedAt) > Date.parse(there.updatedAt);
  const isChange = (name: CardFieldName) =>
    card[name] !== undefined &&
    !isAlike(card[name], began[name]) &&
    !isAlike(card[name], there[name]) &&
    (isNewerHere || isAlike(there[name], began[name]));
  const names = [...FIRST_FIELDS, ...LATER_FIELDS, ...COLUMN_FIELDS].filter(isChange);
  return Object.fromEntries(names.map((name) => [name, card[name]]));
}

/**
 * Returns the changes for a card that an earlier attempt created, if the user has kept writing since. Ignores empty
 * texts, because the new card may have a default for them.
 */
export function lateChanges(wanted: Partial<Card>, made: Readonly<Card>): CardChanges {
  const { title } = wanted;
  const fields = Object.entries({ ...copiedFields(wanted), ...(title !== undefined && { title }) });
  const plain = (value: unknown) => (typeof value === "string" ? value.trim() : value);
  const isLate = ([name, value]: [string, unknown]) =>
    value !== undefined && plain(value) !== "" && !isAlike(plain(value), plain(made[name]));
  return Object.fromEntries(fields.filter(isLate));
}
