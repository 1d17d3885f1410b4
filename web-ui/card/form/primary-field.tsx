/*
 * Shows the name of a card's owner, and swaps it for a picker while the user edits. A pick is sent
 * to the server by its own call and not through the card's `edits`. The new name comes back
 * through `card` after the lists are refreshed.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { cardAssigneeName } from "../../kit/cloud-member-rules.js";
import { useCloudMembersBySub } from "../../kit/cloud-members.js";
import { Field } from "../../kit/field.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { AssigneePicker } from "../../shell/cards/assignee-picker.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import type { CardFieldsProps } from "./card-fields.js";

/** The card's owner. Others must take the card over before they can start it. */
export function PrimaryField({ open: { slug, cardId, project }, card }: CardFieldsProps) {
  const [isEditing, setEditing] = useState(false);
  const bySub = useCloudMembersBySub();
  const set = useAction(rpc.board.setPrimaryAssignee, { onDone: refreshCards, onFailed: () => {} });
  // The name is worked out from a copy of the card without `assignee`, so that the separate
  // assignee can't be shown as the owner. An id that isn't a number is left out of the picker's
  // initial value.
  const { primaryAssigneeName: name, primaryAssigneeUserId: userId } = card;
  return (
    <Field label="Primary" hint="Required to start this task">
      {isEditing ? (
        <AssigneePicker
          initial={name ? { name, ...(typeof userId === "number" && { userId }) } : null}
          teamworkProjectId={project?.teamworkProjectId}
          onPick={(pick) => {
            // A person may be known by name only. The missing id is then sent as null.
            set.run({ slug, cardId, userId: pick.userId ?? null, name: pick.name });
            // Closes the picker without waiting for the server, so the old name can be seen until
            // the refresh.
            setEditing(false);
          }}
          onCancel={() => setEditing(false)}
        />
      ) : (
        <div className="flex min-h-8.5 items-center gap-2">
          <span className={name ? "truncate" : "text-faint"}>
            {name ? cardAssigneeName({ ...card, assignee: undefined }, bySub) : "Not set"}
          </span>
          <Button type="button" variant="ghost" size="sm" onClick={() => setEditing(true)}>
            Edit
          </Button>
        </div>
      )}
    </Field>
  );
}
