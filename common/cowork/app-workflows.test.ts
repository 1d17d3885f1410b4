import { expect, it } from "vitest";
import { missingAppWorkflows } from "./app-workflows.js";

it.each([
  ["without a cloud, or with an empty registry", [], 9],
  ["beside an organization's own chips", ["blog"], 9],
  ["after the registry's first filling", ["marketing-plan"], 8],
  ["once somebody has listed another", ["marketing-plan", "redirects"], 0],
])("%s, with %j in the registry, the app adds %i workflows", (_, ids, count) => {
  const skills = missingAppWorkflows(ids.map((id) => ({ id }))).flatMap((group) => group.skills);
  expect(skills).toHaveLength(count);
  expect(skills.filter(({ id }) => ids.includes(id))).toEqual([]);
});
