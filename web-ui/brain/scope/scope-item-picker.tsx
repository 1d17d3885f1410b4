/*
 * Shows a dialog in which the user searches the scope's items and picks one to link. The search
 * text is the only state; matches and their grouping by milestone are worked out again on each
 * render. A pick, by click or by Enter, reports the item's id through `onPick`. Closing is left to
 * the parent, since a pick doesn't call `onClose`.
 */
import { useState } from "react";
import type { ScopeDocument } from "../../../common/records/scope.js";
import { Button } from "../../kit/button.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { optionForEnter } from "../../kit/select-options.js";
import { shortItemId } from "../../shell/scope/labels.js";

interface ScopeItemPickerProps {
  doc: ScopeDocument;
  onPick: (itemId: string) => void;
  onClose: () => void;
}

export function ScopeItemPicker({ doc, onPick, onClose }: ScopeItemPickerProps) {
  const [search, setSearch] = useState("");
  // An empty search gives an empty string, which every text includes, so the dialog starts with
  // the items unfiltered. Inner spaces stay: the input is matched as one phrase, not word by word.
  const words = search.trim().toLowerCase();
  const found = doc.items.filter(({ id, title }) =>
    [id, title].some((text) => text.toLowerCase().includes(words)),
  );
  // Keeps the milestone order of the document and drops milestones without a match, so no heading
  // stands above an empty list.
  const groups = doc.milestones
    .map(({ id, name }) => ({ id, name, items: found.filter(({ milestoneId }) => milestoneId === id) }))
    .filter(({ items }) => items.length > 0);
  return (
    <Modal
      open
      title="Link to item"
      onClose={onClose}
      footer={
        <Button type="button" variant="ghost" onClick={onClose}>
          Cancel
        </Button>
      }
    >
      <div className="flex flex-col gap-3">
        <Input
          autoFocus
          type="search"
          aria-label="Search items by title or id"
          placeholder="Search items by title or id"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={({ key, nativeEvent }) => {
            // While text is being composed with an input method, Enter confirms the composition
            // and must not pick an item.
            if (key !== "Enter" || nativeEvent.isComposing) return;
            // Chooses among the items that already passed the filter, comparing by title. If no
            // option comes back, Enter does nothing and the dialog stays as it is.
            const item = optionForEnter(found, ({ title }) => title, search);
            if (item) onPick(item.id);
          }}
        />
        {groups.length === 0 && <p className="text-muted">No item matches.</p>}
        {groups.map(({ id, name, items }) => (
          <section key={id} aria-label={name}>
            <h3 className="pb-1 text-label font-medium text-muted wrap-anywhere">{name}</h3>
            <ul>
              {items.map((item) => (
                <li key={item.id}>
                  <button
                    type="button"
                    onClick={() => onPick(item.id)}
                    className="focus-inset flex min-h-8 w-full items-baseline gap-2 rounded-control px-2 py-1.5 text-left transition-colors hover:bg-surface-2"
                  >
                    <span className="min-w-0 flex-1 wrap-anywhere">{item.title}</span>
                    <span className="font-mono text-label text-faint">{shortItemId(item.id)}</span>
                  </button>
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
    </Modal>
  );
}
