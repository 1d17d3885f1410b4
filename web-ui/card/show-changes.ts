import { storedValue } from "../shell/sessions/stored-value.js";

/** Whether the changes panel is shown next to a card. */
export const showChanges = storedValue("vintrel:showChanges", (text) => text === "true", String);
