import type { Card } from "../../../common/records/board.js";
import type { CardChanges } from "./board-store.js";
import { CARD_FIELDS, type CardFieldName, copiedFields, fieldNames, isFilled } from "./card-fields.js";

const LATER_FIELDS = fieldNames.filter((name) => CARD_FIELDS[name].cloud === "later");
const FIRST_FIELDS = fieldNames.filter((name) => CARD_FIELDS[name].cloud === "new" && name !== "id");
/** What changes with a card's column. */
const COLUMN_FIELDS: readonly CardFieldName[] = ["inProgressSince", "trashedAt"];

/**
 * What has to be told to the cloud, so that it has all that this card has here. The cloud's own words stay, unless the
 * card was changed here since.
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
 * What was changed here since the cloud had the card as `began`. Of what others have changed there as well, only what is
 * newer goes.
 */
export function changesSince(
  began: Readonly<Card>,
  card: Readonly<Card>,
  there: Readonly<Card>,
): Partial<Card> {
  // A board that lay unused here since before is older than what the cloud had, and was not changed.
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
 * What a card lacks that an earlier try has made, when more was written for it since. For an empty text, a new card may
 * have its default.
 */
export function lateChanges(wanted: Partial<Card>, made: Readonly<Card>): CardChanges {
  const { title } = wanted;
  const fields = Object.entries({ ...copiedFields(wanted), ...(title !== undefined && { title }) });
  const plain = (value: unknown) => (typeof value === "string" ? value.trim() : value);
  const isLate = ([name, value]: [string, unknown]) =>
    value !== undefined && plain(value) !== "" && !isAlike(plain(value), plain(made[name]));
  return Object.fromEntries(fields.filter(isLate));
}
