import type { AppConfig } from "../../../common/records/config.js";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { OpenedContext } from "../../boot/create-server-context.js";

/** Returns a context that only has the members that the tested procedures use. */
export function contextOf(members: Partial<OpenedContext>): OpenedContext {
  const config: AppConfig = defaultConfig();
  return Object.assign(JSON.parse("{}"), { config, ...members });
}
