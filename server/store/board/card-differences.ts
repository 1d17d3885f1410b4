import type { Card } from "../../../common/records/board.js";
import { CARD_FIELDS, type CardFieldName, fieldNames, isFilled } from "./card-fields.js";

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
