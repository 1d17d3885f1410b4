/*
 * Checks on plain objects, not the real environment, that `leaveNpmEnvironment` takes out what npm
 * added and restores the user's own variables and PATH.
 */
import { expect, it } from "vitest";
import { leaveNpmEnvironment } from "./user-environment.js";

it("removes what npm added for this program, and nothing of the user's own", () => {
  const user = { HOME: "/home/me", PATH: "/home/me/bin:/usr/bin", npm_config_registry: "https://npm.test" };
  const env = {
    ...user,
    PATH: `/opt/plenara/node_modules/.bin:/opt/node_modules/.bin:/usr/lib/node-gyp-bin:${user.PATH}`,
    INIT_CWD: "/home/me",
    npm_lifecycle_event: "start",
    npm_package_name: "plenara",
    npm_command: "start",
  };
  leaveNpmEnvironment(env);
  expect(env).toEqual(user);

  // Without `npm_lifecycle_event` the function returns at once, so even a folder that ends in
  // `node_modules/.bin` stays.
  const own = { PATH: "/home/me/project/node_modules/.bin:/usr/bin" };
  leaveNpmEnvironment(own);
  expect(own.PATH).toContain("node_modules");
});
