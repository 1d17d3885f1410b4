/*
 * Turns the catalog's groups into categories of chips that can be opened, and decides what each
 * chip's tile leads to. A chip listed in the screen map goes to its screen, another chip goes to
 * the form that runs it, and a chip with neither way open is dropped. The types derive from the
 * output of the catalog call, so they change along with it.
 */
import type { RpcOutputs } from "../../kit/rpc.js";

type Catalog = RpcOutputs["capabilities"]["catalog"];
export type ChipSkill = Catalog["groups"][number]["skills"][number];
export type ChipInput = ChipSkill["inputs"][number];

/** What a chip's tile opens: the chip's own screen, or a form to run it. */
export type ChipTarget = { kind: "screen"; view: string } | { kind: "agent"; skill: ChipSkill };

export interface ChipCategory {
  id: string;
  chips: { skill: ChipSkill; target: ChipTarget }[];
}

/** The screens that chips open, by the chips' ids in the catalog. */
export const CHIP_SCREEN_VIEWS: Readonly<Record<string, string>> = {
  redirects: "redirects",
  "ads-performance": "ads-performance",
  "ads-setup": "ads-setup",
  "conversion-audit": "conversion-audit",
  outreach: "outreach",
  "gsc-review": "gsc-review",
  "classify-pages": "classify-pages",
  "proposal-wizard": "proposal-wizard",
  "marketing-plan": "plan-wizard",
};

const CATEGORY_LABELS: Readonly<Record<string, string>> = {
  seo: "SEO & Content",
  cro: "CRO",
  copy: "Content & Copy",
  paid: "Paid & Measurement",
  outbound: "Outbound",
  growth: "Growth & Retention",
  sales: "Sales & GTM",
  strategy: "Strategy",
  other: "Your chips",
  app: "Built in",
};

export function categoryLabel(id: string): string {
  // Object.hasOwn keeps an id such as "constructor" from finding an inherited property. An id
  // without a label is shown as it is.
  return (Object.hasOwn(CATEGORY_LABELS, id) && CATEGORY_LABELS[id]) || id;
}

/** Returns the chips by category, without those that this version can't run. */
export function routeCatalogGroups(
  groups: Catalog["groups"],
  hasScreen: (view: string) => boolean,
): ChipCategory[] {
  // Groups and chips keep the catalog's order. A group that loses all of its chips is left out
  // too.
  return groups
    .map(({ id, skills }) => ({
      id,
      chips: skills.flatMap((skill) => {
        const target = targetOf(skill, hasScreen);
        return target ? [{ skill, target }] : [];
      }),
    }))
    .filter(({ chips }) => chips.length > 0);
}

function targetOf(skill: ChipSkill, hasScreen: (view: string) => boolean): ChipTarget | null {
  const view = Object.hasOwn(CHIP_SCREEN_VIEWS, skill.id) ? CHIP_SCREEN_VIEWS[skill.id] : undefined;
  // A mapped chip doesn't fall back to the form: without its screen it is left out, even if
  // `hasSkill` is true.
  if (view !== undefined) return hasScreen(view) ? { kind: "screen", view } : null;
  return skill.hasSkill ? { kind: "agent", skill } : null;
}
