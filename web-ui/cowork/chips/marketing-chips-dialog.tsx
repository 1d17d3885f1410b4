/*
 * Shows the marketing chips in one dialog: favourites on top, then a tile for each category, then
 * a tile for building a new chip. The parent owns navigation, so a click only reports a target or
 * a category through the callbacks. The favourites are this dialog's own state: they are read from
 * storage when it opens, matched against the chips in the categories, and written back on each
 * change.
 */
import { useState } from "react";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { LinkButton } from "../../kit/link-button.js";
import { Modal } from "../../kit/modal.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type ChipCategory, type ChipTarget, categoryLabel } from "./chip-routes.js";
import { BuildYourOwnTile, ChipTile } from "./chip-tile.js";
import { favouriteChipIds, MAX_FAVOURITE_CHIPS, saveFavouriteChips, toggleFavourite } from "./favourites.js";

interface MarketingChipsDialogProps {
  categories: readonly ChipCategory[];
  /** Undefined while loading. */
  catalog: RpcOutputs["capabilities"]["catalog"] | undefined;
  onOpen: (target: ChipTarget) => void;
  onCategory: (category: ChipCategory) => void;
  onClose: () => void;
  onStarted: (itemId: string) => void;
}

/** All marketing chips: the pinned ones first, the others by category. */
export function MarketingChipsDialog(props: MarketingChipsDialogProps) {
  const { categories, catalog, onOpen, onCategory, onClose, onStarted } = props;
  return (
    <Modal open title="Marketing" size="lg" onClose={onClose} footer={<DialogFooter onCancel={onClose} />}>
      <div className="flex flex-col gap-6">
        <Favourites categories={categories} onOpen={onOpen} />
        <section aria-labelledby="chips-else" className="flex flex-col gap-3">
          <h3 id="chips-else" className="font-semibold">
            Everything else
          </h3>
          <div className="grid gap-3 empty:hidden sm:grid-cols-2">
            {categories.map((category) => (
              <CategoryTile key={category.id} category={category} onOpen={onOpen} onCategory={onCategory} />
            ))}
          </div>
          {/* Without a team cloud there is no catalog, so there is nothing to report. */}
          {catalog?.available !== true && catalog?.hasCloud !== false && (
            <p className="text-muted">
              {catalog ? unavailableText(catalog.failure) : "Loading chip catalog…"}
            </p>
          )}
        </section>
        <section aria-labelledby="chips-own" className="flex flex-col gap-3">
          <h3 id="chips-own" className="font-semibold">
            Make your own
          </h3>
          <BuildYourOwnTile hasCloud={catalog?.hasCloud !== false} onStarted={onStarted} />
        </section>
      </div>
    </Modal>
  );
}

/**
 * Trimming removes the space that is left over when there is no reason.
 */
export const unavailableText = (reason: string | null | undefined) =>
  `The chip catalog is unavailable right now. ${reason ?? ""}`.trim();

/**
 * A category with a single chip opens that chip directly and borrows its description. One with
 * several chips lists their labels, shows their number and opens the category instead. An empty
 * category has no tile.
 */
function CategoryTile({
  category,
  onOpen,
  onCategory,
}: Pick<MarketingChipsDialogProps, "onOpen" | "onCategory"> & { category: ChipCategory }) {
  const { id, chips } = category;
  const [first, ...others] = chips;
  if (!first) return null;
  const isAlone = others.length === 0;
  return (
    <ChipTile
      label={categoryLabel(id)}
      description={
        isAlone
          ? first.skill.description || first.skill.label
          : chips.map(({ skill }) => skill.label).join(", ")
      }
      meta={isAlone ? undefined : String(chips.length)}
      onClick={() => (isAlone ? onOpen(first.target) : onCategory(category))}
    />
  );
}

function Favourites({ categories, onOpen }: Pick<MarketingChipsDialogProps, "categories" | "onOpen">) {
  // React calls favouriteChipIds without arguments, so its default parameter reads the storage,
  // and does so for the first render only.
  const [stored, setStored] = useState(favouriteChipIds);
  const [isEditing, setEditing] = useState(false);
  const entries = categories.flatMap(({ id, chips }) =>
    chips.map(({ skill, target }) => ({
      skill,
      target,
      description: skill.description || `${categoryLabel(id)} · ${skill.label}`,
    })),
  );
  /** Whether the pinned chips can be shown. That needs the catalog, which may still be loading. */
  const isKnown = categories.length > 0;
  // Follows the order in which the chips were pinned, not the order of the catalog. Ids without a
  // chip in the categories are skipped, so this is empty until the categories are there.
  const pinned = stored.flatMap((id) => entries.find(({ skill }) => skill.id === id) ?? []);
  const pinnedIds = pinned.map(({ skill }) => skill.id);
  const toggle = (id: string) => {
    // Works on the ids that have a chip, not on all stored ones. If one of six stored ids has no
    // chip, five count, so the user can pin another, and saving then drops the id that has none.
    // Otherwise an invisible pin would take up a place that the user couldn't free.
    const next = toggleFavourite(pinnedIds, id);
    if (!next) {
      showToast(`${MAX_FAVOURITE_CHIPS} is the limit. Unpin one first.`, "info");
      return;
    }
    // The state updates the tiles now, and the storage serves the next time the dialog opens. Both
    // get the same list.
    setStored(next);
    saveFavouriteChips(next);
  };
  // Until the categories are there, the count and the hint go by the stored ids. With six stored,
  // the heading says 6 of 6 while loading, and the hint that nothing is pinned doesn't flash up.
  return (
    <section aria-labelledby="chips-favourites" className="flex flex-col gap-3">
      <div className="flex items-center gap-2">
        <h3 id="chips-favourites" className="font-semibold">
          Favourites
        </h3>
        <LinkButton onClick={() => setEditing(!isEditing)}>{isEditing ? "done" : "edit"}</LinkButton>
        <span className="ms-auto text-label text-faint">
          {(isKnown ? pinned : stored).length} of {MAX_FAVOURITE_CHIPS}
        </span>
      </div>
      {!isEditing && (isKnown ? pinned : stored).length === 0 && (
        <p className="text-muted">
          Nothing pinned. Choose up to {MAX_FAVOURITE_CHIPS} with <em>edit</em>.
        </p>
      )}
      <div className="grid gap-3 sm:grid-cols-2">
        {(isEditing ? entries : pinned).map(({ skill, target, description }) => (
          <ChipTile
            key={skill.id}
            label={skill.label}
            description={description}
            {...(isEditing && {
              selected: pinnedIds.includes(skill.id),
              meta: pinnedIds.includes(skill.id) ? "pinned" : undefined,
            })}
            onClick={() => (isEditing ? toggle(skill.id) : onOpen(target))}
          />
        ))}
      </div>
    </section>
  );
}
