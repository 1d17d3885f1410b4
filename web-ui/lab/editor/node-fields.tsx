/*
 * Draws the form for one node of the board. Changes are sent while the user types, as functions
 * from the current node to the edited one, so there is no save step. The one piece of local state
 * covers a name field that is temporarily empty. Connecting, opening, duplicating and deleting are
 * left to the parent's callbacks.
 */
import { useState } from "react";
import { BLUEPRINT_NODE_TYPES, isNodeType, NODE_TYPES } from "../../../common/lab/node-types.js";
import type { BlueprintNode } from "../../../common/records/blueprint.js";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { Icon } from "../../kit/icon.js";
import { Input, Textarea } from "../../kit/input.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { optionsOf, Select } from "../../kit/select.js";
import { withoutSize, withType } from "../model/board-edits.js";
import { OptionButtons } from "./option-buttons.js";

const ALIGNMENTS = ["left", "center", "right"] as const;
/**
 * Built once for the module, because it depends only on constants.
 */
const TYPE_OPTIONS = BLUEPRINT_NODE_TYPES.map((value) => ({ value, label: NODE_TYPES[value].label }));

export interface NodeFieldsProps {
  node: BlueprintNode;
  /** Whether the node was just added. Its name is then selected, so that the user can type another one. */
  isNew: boolean;
  onEdit: (edit: (node: BlueprintNode) => BlueprintNode) => void;
  /** Called when the user confirms the name of a new node with Enter. */
  onNamed: () => void;
  /** The other nodes of the board. */
  others: readonly BlueprintNode[];
  /**
   * Called as soon as an option is chosen. The select's value stays null, so it doesn't hold on to
   * the chosen node and can be used for the next connection.
   */
  onConnect: (nodeId: string) => void;
  onOpen: () => void;
  onDuplicate: () => void;
  onDelete: () => void;
}

/**
 * The field for the custom label exists only while the type is "custom", and it takes the focus if
 * it appears without a value. A select reports its value as a plain string, so isNodeType checks
 * it before withType gets it.
 */
export function NodeFields(props: NodeFieldsProps) {
  const { node, isNew, others, onEdit, onNamed, onConnect, onOpen, onDuplicate, onDelete } = props;
  // Merges over the node that onEdit passes in, not the one from this render. Fields that aren't
  // given keep their current values.
  const set = (fields: Partial<BlueprintNode>) => onEdit((current) => ({ ...current, ...fields }));
  // The field may be empty while the user types a new name, although a node can't be without one.
  const [isNameless, setNameless] = useState(false);
  return (
    <>
      <Field label="Name">
        <Input
          autoFocus={isNew}
          value={isNameless ? "" : node.name}
          onFocus={(event) => isNew && event.target.select()}
          onChange={({ target: { value } }) => {
            // A blank value is remembered here but never stored. If the user deletes "DB" with the
            // backspace key, "D" is stored first. Then the field is shown empty while the node is
            // still called "D", and leaving the field brings "D" back.
            setNameless(value.trim() === "");
            // Stored untrimmed on purpose. To type "Message Bus", the user passes through "Message
            // ", and trimming would remove the space before the next letter arrives.
            if (value.trim()) set({ name: value });
          }}
          onBlur={() => setNameless(false)}
          onKeyDown={(event) => {
            // While an input method is composing text, as for Japanese, Enter only accepts the
            // suggestion and must not end the naming. For a node that isn't new, Enter does
            // nothing here.
            if (event.key === "Enter" && isNew && !event.nativeEvent.isComposing) onNamed();
          }}
        />
      </Field>
      <Field label="Type">
        <Select
          value={node.type}
          onChange={({ target: { value } }) => isNodeType(value) && onEdit((now) => withType(now, value))}
        >
          {optionsOf(TYPE_OPTIONS)}
        </Select>
      </Field>
      {node.type === "custom" && (
        <Field label="Custom type label">
          <Input
            autoFocus={!node.customType}
            value={node.customType ?? ""}
            placeholder="e.g. Message Bus"
            onChange={(event) => set({ customType: event.target.value })}
          />
        </Field>
      )}
      <Field label="Description">
        <Textarea
          rows={4}
          value={node.description}
          onChange={(event) => set({ description: event.target.value })}
        />
      </Field>
      <OptionButtons
        label="Text align"
        options={ALIGNMENTS}
        chosen={node.textAlign ?? "left"}
        onChoose={(textAlign) => set({ textAlign })}
      />
      {others.length > 0 && (
        <Field label="Connect to…">
          {/* In a plain select, pressing an arrow key would already connect the nodes. */}
          <SearchableSelect
            value={null}
            options={others.map(({ id, name }) => ({ value: id, label: name }))}
            placeholder="Choose a component"
            emptyLabel="No matches"
            onChange={(id) => id !== null && onConnect(id)}
          />
        </Field>
      )}
      <div className="flex flex-col items-start gap-1.5">
        {node.w !== undefined && (
          <Button type="button" variant="ghost" size="sm" onClick={() => onEdit(withoutSize)}>
            Reset size
          </Button>
        )}
        <Button type="button" size="sm" className="w-full" onClick={onOpen}>
          <Icon name="diagram" />
          Open internals
        </Button>
        <Button type="button" variant="ghost" size="sm" className="w-full" onClick={onDuplicate}>
          <Icon name="layers" />
          Duplicate (Ctrl+D)
        </Button>
        <DeleteButton onClick={onDelete}>Delete node</DeleteButton>
      </div>
    </>
  );
}

/**
 * Also used by the edge form. It asks for no confirmation: a click calls onClick at once.
 */
export function DeleteButton({ onClick, children }: { onClick: () => void; children: string }) {
  return (
    <Button
      type="button"
      variant="ghost"
      size="sm"
      onClick={onClick}
      className="w-full border border-blocked/40 text-blocked! hover:border-blocked"
    >
      <Icon name="trash" />
      {children}
    </Button>
  );
}
