export { accountRouter } from "./account/router.js";
export { claudeSetupRouter } from "./claude-setup/router.js";
export { claudeUpdateRouter } from "./claude-update/router.js";
export { configRouter } from "./config/router.js";
export { dependenciesRouter } from "./dependencies/router.js";
export { secretsRouter } from "./secrets/router.js";
