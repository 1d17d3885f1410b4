/*
 * Puts the palette, the canvas and the details of one board together and passes their edits to a
 * shared editor hook. The hook supplies the board and the selection, which flow down to the canvas
 * and the panels, while their callbacks flow back to it. What is kept here is mostly about focus
 * and view: which node is new, where the focus came from, and which accepted nodes to bring into
 * view. Keyboard shortcuts and buttons call the same editor functions.
 */
import {
  type KeyboardEvent,
  type Ref,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { joinBoards } from "../../../common/lab/join-boards.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { isFocusFree } from "../../kit/focus-free.js";
import { useKeptFocus } from "../../kit/kept-focus.js";
import { ownEvent } from "../../kit/own-events.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { BoardCanvas, type BoardCanvasHandle } from "../canvas/board-canvas.js";
import type { PaletteType } from "../model/board-edits.js";
import { contextDomain } from "../model/board-path.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import { BoardToolbar } from "./board-toolbar.js";
import { ConnectionsPanel } from "./connections-panel.js";
import { Inspector } from "./inspector.js";
import { Palette } from "./palette.js";
import { ProposalsPanel } from "./proposals-panel.js";
import { useBoardEditor } from "./use-board-editor.js";
import { useEditorKeys } from "./use-editor-keys.js";

export interface BoardEditorHandle {
  /** Clears the selection. Returns false if nothing was selected. */
  deselect(): boolean;
}

interface BoardEditorProps {
  lab: OpenBlueprint;
  blueprint: Blueprint;
  boardKey: string;
  onOpenBoard: (boardKey: string) => void;
  ref?: Ref<BoardEditorHandle>;
}

/** The editor of one board, with its palette, canvas and details. Each board gets a new editor. */
export function BoardEditor({ lab, blueprint, boardKey, onOpenBoard, ref }: BoardEditorProps) {
  const canvas = useRef<BoardCanvasHandle>(null);
  // The ids of nodes to bring into view. The hook sets them, and an effect below passes them to
  // the canvas.
  const [accepted, setAccepted] = useState<readonly string[]>([]);
  const editor = useBoardEditor(lab, blueprint, boardKey, setAccepted);
  const { board, selection, selected, isHeld } = editor;
  const root = useRef<HTMLDivElement>(null);
  const details = useRef<HTMLElement>(null);
  useKeptFocus(details);
  // The node that was added last, until the selection changes on the canvas. The inspector uses it
  // to recognise a new node.
  const [newNodeId, setNewNodeId] = useState<string | null>(null);
  /**
   * The element that had the focus when the last node was added. It gets the focus back once the node has a name. Null
   * if the node was dragged onto the board.
   */
  const maker = useRef<Element | null>(null);
  // The canvas must show the board as the editor has it, not the one in `blueprint`. The memo
  // matters too: the canvas derives its elements from `boards`, so a new object on each render
  // would make it compute all of them again.
  const drawn = useMemo(
    () => ({ ...blueprint, boards: { ...blueprint.boards, [boardKey]: board } }),
    [blueprint, boardKey, board],
  );
  const domain = contextDomain(blueprint.boards, boardKey, blueprint.customTypes);

  // Looks the node up in the current board, because the selected id may belong to a node that is
  // already gone. The shortcuts then do nothing.
  const selectedNode = () => board.nodes.find(({ id }) => selected?.kind === "node" && id === selected.id);
  const selectedEdge = () => board.edges.find(({ id }) => selected?.kind === "edge" && id === selected.id);
  useEditorKeys({
    undo: editor.undo,
    redo: editor.redo,
    duplicate: () => {
      const node = selectedNode();
      if (node) void editor.duplicate(node.id);
    },
    remove: () => {
      const [node, edge] = [selectedNode(), selectedEdge()];
      if (node) editor.removeNode(node);
      else if (edge) editor.removeEdge(edge);
    },
  });
  useImperativeHandle(ref, () => ({
    deselect: () => {
      // `selection` is the value from this render, so the count below still tells what was
      // selected before this call.
      editor.select({ nodes: [], edges: [] });
      return selection.nodes.length + selection.edges.length > 0;
    },
  }));
  // If the change has removed the element that had the focus, move the focus to the board, so that the next Tab
  // continues from there.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => {
    // While the user decides on proposals, the focus moves to the next proposal instead.
    if (editor.busyProposal !== null && blueprint.proposals.length > 0) return;
    // Also runs when the editor first appears, so a newly opened board takes the focus if nothing
    // else has it.
    if (isFocusFree()) root.current?.focus({ preventScroll: true });
  }, [board]);

  useEffect(() => {
    // The empty list at the start is skipped, because fitting to no nodes would override the first
    // view. Accepting again needs a new array, since the effect compares by identity.
    if (accepted.length > 0) canvas.current?.fit(accepted);
  }, [accepted]);

  const leaveField = (event: KeyboardEvent) => {
    // While an input method is composing text, Escape belongs to it and must not leave the field.
    if (event.key !== "Escape" || !isEditableTarget(event.target) || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // Ids are escaped because they may contain characters that have a meaning in a selector. If
    // the match is an SVG element, as for a line, or if nothing is selected, the board as a whole
    // gets the focus.
    const chosen = selected && root.current?.querySelector(`[data-id="${CSS.escape(selected.id)}"]`);
    if (chosen instanceof HTMLElement) chosen.focus();
    else root.current?.focus();
  };
  const addInTheMiddle = (item: PaletteType) => {
    const point = canvas.current?.centre();
    // Must be read before the node is added, because the name field of the new node may take the
    // focus afterwards. `onNamed` gives the focus back to this element.
    maker.current = document.activeElement;
    if (point) setNewNodeId(editor.add(item, point));
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: this isn't a form.
    <div
      ref={root}
      role="group"
      aria-label="Board"
      tabIndex={-1}
      className="relative flex min-h-0 flex-1 flex-col outline-none @4xl:flex-row"
    >
      <div className="flex min-h-0 min-w-0 flex-1">
        <Palette lab={lab} domain={domain} customTypes={blueprint.customTypes} onAdd={addInTheMiddle} />
        <div className="@container relative min-w-0 flex-1">
          <BoardCanvas
            ref={canvas}
            blueprint={drawn}
            boardKey={boardKey}
            readOnly={isHeld}
            selected={selection}
            onSelect={(next) => {
              // If the user selects the new node again later, its name field must not take the focus.
              setNewNodeId(null);
              editor.select(next);
            }}
            onChange={(next, began) => editor.edit((now) => joinBoards(began, next, now))}
            onOpenNode={onOpenBoard}
            onDropType={(type, point, customTypeId) => {
              // Built-in types come without an id, so nothing is found and the plain type is used.
              // The same happens if the custom type no longer exists.
              const customType = blueprint.customTypes.find(({ id }) => id === customTypeId);
              // A drag has no element to return to. Without this, naming the node would move the
              // focus to the palette item of an earlier click.
              maker.current = null;
              setNewNodeId(editor.add(customType ? { type: "custom", customType } : { type }, point));
            }}
          />
          {board.nodes.length === 0 && (
            <p className="pointer-events-none absolute inset-0 grid place-items-center text-muted">
              Drag a part here, or click it.
            </p>
          )}
          <BoardToolbar
            undoSteps={editor.undoSteps}
            redoSteps={editor.redoSteps}
            isHeld={isHeld}
            onUndo={editor.undo}
            onRedo={editor.redo}
          />
        </div>
      </div>
      <aside
        ref={details}
        tabIndex={-1}
        aria-label="Details"
        onKeyDown={ownEvent<KeyboardEvent>(leaveField)}
        className="h-2/5 shrink-0 overflow-y-auto border-t outline-none border-hairline bg-surface-1 @4xl:h-auto @4xl:w-72 @4xl:border-t-0 @4xl:border-l"
      >
        <Inspector
          board={board}
          selected={selected}
          newNodeId={newNodeId}
          onEdit={editor.edit}
          onNamed={() => maker.current instanceof HTMLElement && maker.current.focus()}
          onConnect={editor.connect}
          onOpenNode={onOpenBoard}
          onDuplicateNode={(id) => void editor.duplicate(id)}
          onDeleteNode={editor.removeNode}
          onDeleteEdge={editor.removeEdge}
        />
        <ConnectionsPanel
          board={board}
          selectedId={selected?.kind === "edge" ? selected.id : null}
          onSelect={editor.select}
        />
        <ProposalsPanel
          proposals={blueprint.proposals}
          boards={blueprint.boards}
          boardKey={boardKey}
          busyId={editor.busyProposal}
          onAccept={editor.accept}
          onReject={editor.reject}
        />
      </aside>
    </div>
  );
}
