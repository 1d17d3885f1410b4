/*
 * Switches between the chip list, one category, a chip's own screen and the generic run dialog,
 * using a single `view` state. The list and the category dialog pass a chip's target straight to
 * `show`, so a target is itself a view, and going back always leads to the list. The catalog query
 * lives here, above all the views, so it is shared by them and isn't tied to the list being open.
 */
import { useEffect, useState } from "react";
import { missingAppWorkflows } from "../../../common/cowork/app-workflows.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Modal } from "../../kit/modal.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { chipScreens } from "../chip-screens.js";
import type { WorkflowProps } from "../workflows.js";
import { type ChipCategory, type ChipTarget, categoryLabel, routeCatalogGroups } from "./chip-routes.js";
import { ChipRunDialog } from "./chip-run-dialog.js";
import { ChipTile } from "./chip-tile.js";
import { MarketingChipsDialog } from "./marketing-chips-dialog.js";

type View = { kind: "hub" } | { kind: "category"; category: ChipCategory } | ChipTarget;

const HUB: View = { kind: "hub" };
/** How long to wait for the chip catalog before showing the app's own workflows without it. */
const PATIENCE_MS = 2_000;
/**
 * Checks own keys only, so that an inherited name such as "toString" doesn't count as a screen.
 */
const hasScreen = (view: string) => Object.hasOwn(chipScreens, view);

/** Shows the list of marketing chips, and opens what the user chooses. */
export function MarketingHub({ onClose, onStarted, opened }: WorkflowProps) {
  const catalog = rpc.capabilities.catalog.useQuery({ family: "marketing" }, cloudRead);
  // `opened` only sets the first view. A name without a screen leads to the list.
  const [view, show] = useState<View>(
    opened !== undefined && hasScreen(opened) ? { kind: "screen", view: opened } : HUB,
  );
  const isLate = useIsLate();
  // An empty list means still waiting. After two seconds without data the app's own workflows fill
  // in, and the catalog's groups replace them whenever they arrive.
  const groups = catalog.data?.groups ?? (isLate ? missingAppWorkflows([]) : []);
  const onBack = () => show(HUB);
  if (view.kind === "screen") {
    const Screen = chipScreens[view.view];
    // Without a screen for this view, control runs on to the chip list at the end.
    if (Screen) return <Screen onBack={onBack} onClose={onClose} onStarted={onStarted} />;
  }
  if (view.kind === "agent") {
    // Use the current version, because the chip may be published again while its form is open.
    const skills = catalog.data?.groups.flatMap((group) => group.skills);
    // Falls back to the skill that was clicked while the catalog has no data or no longer contains
    // the chip, so an open form doesn't vanish.
    const skill = skills?.find(({ id }) => id === view.skill.id) ?? view.skill;
    return (
      <ChipRunDialog
        family="marketing"
        skill={skill}
        onBack={onBack}
        onClose={onClose}
        onStarted={onStarted}
      />
    );
  }
  if (view.kind === "category") {
    return <ChipCategoryDialog category={view.category} onOpen={show} onBack={onBack} onClose={onClose} />;
  }
  return (
    <MarketingChipsDialog
      categories={routeCatalogGroups(groups, hasScreen)}
      catalog={catalog.data}
      onOpen={show}
      onCategory={(category) => show({ kind: "category", category })}
      onClose={onClose}
      onStarted={onStarted}
    />
  );
}

/**
 * The time runs from when the hub opens and doesn't start again when the view changes. The cleanup
 * stops the timer if the hub closes first.
 */
function useIsLate(): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLate;
}

interface ChipCategoryDialogProps {
  category: ChipCategory;
  onOpen: (target: ChipTarget) => void;
  onBack: () => void;
  onClose: () => void;
}

function ChipCategoryDialog({ category, onOpen, onBack, onClose }: ChipCategoryDialogProps) {
  const footer = <DialogFooter onBack={onBack} />;
  return (
    <Modal open title={categoryLabel(category.id)} size="lg" onClose={onClose} footer={footer}>
      <div className="grid gap-3 sm:grid-cols-2">
        {category.chips.map(({ skill, target }) => (
          <ChipTile
            key={skill.id}
            label={skill.label}
            description={skill.description}
            onClick={() => onOpen(target)}
          />
        ))}
      </div>
    </Modal>
  );
}
