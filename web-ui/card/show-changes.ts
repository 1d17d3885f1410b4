import { storedValue } from "../shell/sessions/stored-value.js";

/** Whether the repository's changes show beside a card. */
export const showChanges = storedValue("vintrel:showChanges", (text) => text === "true", String);
