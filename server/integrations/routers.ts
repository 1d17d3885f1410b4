export { driveRouter } from "./drive/router.js";
export { gmailRouter } from "./gmail/router.js";
export { inboxRouter } from "./inbox/router.js";
export { scratchRouter } from "./scratch/router.js";
export { integrationsRouter } from "./task-sources/router.js";
export { teamworkRouter } from "./teamwork/router.js";
export { marrowbyRouter } from "./tickets/router.js";
export { timeRouter } from "./time/router.js";
