/** Stands in a client's page for what nobody has filled in. */
export const TO_CONFIRM = "[to confirm]";
