/*
 * Draws one entry of the palette, which offers a node type in two ways. Dragging the tile writes
 * the type and the custom type's id into the drag data, while a click, Enter or Space passes the
 * whole item to onAdd. Built-in and custom types share this path and differ in their look, label
 * and data attributes.
 */
import { NODE_TYPES } from "../../../common/lab/node-types.js";
import { classNames } from "../../kit/class-names.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import type { PaletteType } from "../model/board-edits.js";
import { nodeLook } from "../model/canvas-elements.js";
import { writeOfferedType } from "../model/drag-data.js";
import { cssColorOf } from "../model/tables.js";

interface PaletteTileProps {
  item: PaletteType;
  onAdd: (item: PaletteType) => void;
  /** Only given for the user's own types. */
  onDelete?: () => void;
}

/**
 * The delete button lies over the right end of the tile as a sibling of the add button, not inside
 * it. The extra right padding keeps a long label from running under it.
 */
export function PaletteTile({ item, onAdd, onDelete }: PaletteTileProps) {
  const { type, customType } = item;
  const { icon, color } = nodeLook({ type, customDef: customType });
  // A custom type's own name takes precedence over the general label of its type.
  const label = customType?.name ?? NODE_TYPES[type].label;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: this is only for dragging. The button inside works with the keyboard.
    <div
      draggable
      data-blueprint-palette-custom={customType?.id}
      onDragStart={({ dataTransfer }) =>
        writeOfferedType(dataTransfer, { type, customTypeId: customType?.id })
      }
      className="group relative cursor-grab active:cursor-grabbing"
    >
      {/* Not a button element: those can't be dragged in every browser. */}
      {/* biome-ignore lint/a11y/useSemanticElements: see above. */}
      <div
        role="button"
        tabIndex={0}
        data-blueprint-palette-item={customType ? undefined : type}
        aria-label={`Add ${label}`}
        title={customType?.description || undefined}
        onKeyDown={(event) => {
          // Elements with only the role of a button don't react to keys by themselves, so Enter
          // and Space are handled here. Other keys, such as Tab, keep their normal effect.
          if (event.key !== "Enter" && event.key !== " ") return;
          // Space would otherwise scroll the page. This must come before the check for repeats, so
          // that holding the key doesn't scroll either.
          event.preventDefault();
          // A held key sends more keydown events, but only the first one adds a node.
          if (!event.repeat) onAdd(item);
        }}
        // A double-click adds only one node.
        onClick={({ detail }) => detail < 2 && onAdd(item)}
        className={classNames(
          "focus-inset flex h-8 items-center gap-2 rounded-control border border-hairline bg-surface-2 px-2 transition-colors hover:border-muted/50",
          onDelete && "pr-8",
        )}
      >
        <span style={{ color: cssColorOf(color) }} className="inline-flex">
          <Icon name={icon} className="size-3.5!" />
        </span>
        <span className="truncate text-label">{label}</span>
      </div>
      {onDelete && (
        <IconButton
          label="Delete custom type"
          size="xs"
          onClick={(event) => {
            // Keeps the click from handlers on elements around the tile. The add button wouldn't
            // receive it anyway, being a sibling.
            event.stopPropagation();
            onDelete();
          }}
          className="absolute inset-y-0 right-1 my-auto opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
        >
          <Icon name="trash" className="size-3!" />
        </IconButton>
      )}
    </div>
  );
}
