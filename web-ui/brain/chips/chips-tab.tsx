/*
 * Lists the chips of one family, with the submissions above them, and opens one shared editor for
 * both. The selected family drives the library query. Its answer is first put in order and then
 * narrowed to what this viewer may see, and that narrowed list feeds the rows, the totals and the
 * empty message. Which editor is open is kept here, so the "New chip" button, a submission and a
 * row all replace the same state.
 */
import { useState } from "react";
import type { ChipFamily } from "../../../common/cowork/chip-package.js";
import { counted } from "../../kit/counted.js";
import { Spinner } from "../../kit/loading.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { BeginButton } from "../../kit/screen-header.js";
import { Select } from "../../kit/select.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { ReadState } from "../../shell/read-state.js";
import { ChipEditor } from "./chip-editor.js";
import { inOrder, reorderWithin } from "./chip-order.js";
import { ChipRow } from "./chip-row.js";
import { familyOf, familyOptions } from "./families.js";
import { type ChipTarget, type LibraryChip, targetOf } from "./read-chip.js";
import { sendOrder, useChangedOrder } from "./send-order.js";
import { ChipSubmissions, useSubmissions } from "./submissions.js";

/** The organization's chips, and those that are not published yet. */
export function ChipsTab() {
  const me = useWhoami().data;
  // Until the viewer is known, both rights are false. The tab then starts with the narrower view
  // and gains rows and controls when the answer arrives.
  const isAdmin = me?.isAdmin === true;
  const canPlatformChips = me?.canPlatformChips === true;
  const [family, setFamily] = useState<ChipFamily>("marketing");
  // There are two levels of null: the outer one means that no editor is open, while `{ target:
  // null }` opens an editor for a new chip.
  const [editor, openEditor] = useState<{ target: ChipTarget | null } | null>(null);
  const query = rpc.capabilities.library.useQuery({ family }, cloudRead);
  const submissions = useSubmissions();
  // If neither list can be read, one error message is enough.
  const isAllUnread = [query, submissions].every(
    ({ data, errorUpdateCount }) => !data && errorUpdateCount > 0,
  );
  // This stays the full list even for viewers who see only a part, because `move` also needs the
  // places of the hidden chips.
  const all = inOrder(query.data?.capabilities ?? [], useChangedOrder(family));
  // Viewers who aren't admins get only chips without an `orgId`. Of 5 chips, 2 of them owned by an
  // organization, they see and count 3.
  const rows = isAdmin ? all : all.filter(({ orgId }) => orgId === null);

  const move = (id: string, by: 1 | -1) => {
    const ids = reorderWithin(all.map(idOf), rows.map(idOf), id, by);
    if (ids) sendOrder(family, ids);
  };
  return (
    <>
      <div className="flex flex-wrap items-center gap-3">
        <div className="w-44">
          <Select
            aria-label="Chip family"
            value={family}
            onChange={({ target }) => setFamily(familyOf(target.value))}
          >
            {familyOptions}
          </Select>
        </div>
        <span className="text-label text-muted">
          {query.isPending && <Spinner />}
          {query.data && sumOf(rows)}
        </span>
        <BeginButton onClick={() => openEditor({ target: null })}>New chip</BeginButton>
      </div>
      {!isAllUnread && (
        <ChipSubmissions
          isAdmin={isAdmin}
          canPlatformChips={canPlatformChips}
          onEdit={(target) => openEditor({ target })}
        />
      )}
      <ReadState query={query} onRetry={isAllUnread ? () => void submissions.refetch() : undefined}>
        {() =>
          rows.length === 0 && (
            <p className="text-muted">
              <TextWithSettingsPaths>
                No chips in this family. If that is unexpected, check Settings → Connections → Voxbury.
              </TextWithSettingsPaths>
            </p>
          )
        }
      </ReadState>
      <ul aria-label="Chips" className="flex flex-col gap-2 outline-none">
        {rows.map((chip, at) => (
          <ChipRow
            key={chip.id}
            chip={chip}
            isAdmin={isAdmin}
            canManage={chip.orgId === null ? canPlatformChips : isAdmin}
            isFirst={at === 0}
            isLast={at === rows.length - 1}
            onMove={move}
            onEdit={() => openEditor({ target: targetOf(chip, family) })}
          />
        ))}
      </ul>
      {editor && (
        <ChipEditor
          target={editor.target}
          canPlatformChips={canPlatformChips}
          everyOrgOnly={canPlatformChips && !isAdmin}
          onClose={() => openEditor(null)}
        />
      )}
    </>
  );
}

const idOf = ({ id }: LibraryChip) => id;

function sumOf(rows: readonly LibraryChip[]): string {
  const reviewed = rows.filter(({ reviewVerdict }) => reviewVerdict).length;
  // Only an explicit `false` counts, so a chip without the field isn't disabled. The two counts
  // overlap: a disabled chip with a verdict is in both.
  const disabled = rows.filter(({ enabled }) => enabled === false).length;
  return `${counted(rows.length, "chip")} · ${reviewed} reviewed · ${disabled} disabled`;
}
