import { useState } from "react";
import { ContextMenu, isMenuKey, menuPoint, type Point } from "../../kit/context-menu.js";
import { RowsInSight } from "../../kit/rows-in-sight.js";
import { Row } from "../row.js";

export const title = "Long lists and their menus";

const first = Array.from({ length: 10_000 }, (_, index) => `File ${index + 1}`);

export default function Lists() {
  const [files, setFiles] = useState(first);
  const [menu, setMenu] = useState<{ at: Point; file: string } | null>(null);
  return (
    <Row label="Right click, Shift+F10">
      <div className="flex h-40 w-64 rounded-card border border-hairline">
        <RowsInSight
          role="group"
          aria-label="Files"
          rows={files}
          keyOf={String}
          heightRem={1.5}
          onRowKey={(event, file) => {
            if (!isMenuKey(event)) return;
            event.preventDefault();
            setMenu({ at: menuPoint(event.currentTarget), file });
          }}
          draw={(file, isHeld) => (
            <button
              type="button"
              data-row=""
              tabIndex={isHeld ? 0 : -1}
              onContextMenu={(event) => {
                event.preventDefault();
                setMenu({ at: { x: event.clientX, y: event.clientY }, file });
              }}
              className="focus-inset h-full w-full px-3 text-left hover:bg-surface-2"
            >
              {file}
            </button>
          )}
        />
      </div>
      {menu && (
        <ContextMenu
          at={menu.at}
          label={menu.file}
          items={[
            { label: "Rename", disabled: true, onSelect: () => {} },
            {
              label: "Delete",
              danger: true,
              onSelect: () => setFiles(files.filter((file) => file !== menu.file)),
            },
          ]}
          onClose={() => setMenu(null)}
        />
      )}
    </Row>
  );
}
