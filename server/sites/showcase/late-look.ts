/** Set when this process has uploaded the team's gallery, until somebody has looked at it again. */
export const lateLook = { isDue: false };
