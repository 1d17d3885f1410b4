/** Appears on a client's page where details are missing. */
export const TO_CONFIRM = "[to confirm]";
