/** Gmail's pages, for the account that the browser signed in to first. */
const MAIL_CLIENT = "https://mail.google.com/mail/u/0/";

export const gmailThreadUrl = (threadId: string): string => `${MAIL_CLIENT}#inbox/${threadId}`;

export const gmailDraftUrl = (draftId: string): string => `${MAIL_CLIENT}#drafts?compose=${draftId}`;
