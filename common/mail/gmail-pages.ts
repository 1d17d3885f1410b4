/** Gmail's website, for the account that was signed in first in the browser. */
const MAIL_CLIENT = "https://mail.google.com/mail/u/0/";

export const gmailThreadUrl = (threadId: string): string => `${MAIL_CLIENT}#inbox/${threadId}`;

export const gmailDraftUrl = (draftId: string): string => `${MAIL_CLIENT}#drafts?compose=${draftId}`;
