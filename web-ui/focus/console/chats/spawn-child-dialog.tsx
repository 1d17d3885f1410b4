/*
 * A dialog that adds a side chat to a session after the user picks its model. The server answers
 * with the whole updated session, which goes to `keepSession`, while the id of the new chat is
 * passed to the parent through `onAdded`.
 */
import { useState } from "react";
import { selectableModels } from "../../../../common/claude-models.js";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { Field } from "../../../kit/field.js";
import { Modal } from "../../../kit/modal.js";
import { rpc } from "../../../kit/rpc.js";
import { optionsOf, Select } from "../../../kit/select.js";
import { useAction } from "../../../kit/use-action.js";
import { keepSession } from "../../session/session-cache.js";

interface SpawnChildDialogProps {
  session: FocusSession;
  onClose: () => void;
  onAdded: (childId: string) => void;
}

export function SpawnChildDialog({ session, onClose, onAdded }: SpawnChildDialogProps) {
  const { id: sessionId, localLlm } = session;
  // Starts with the session's own model, so confirming at once gives a chat with the same one.
  const [model, setModel] = useState(session.model);
  const add = useAction(rpc.focus.addChild, { onDone: keepSession });
  // Offered only if the session has a local model. `ChildTab` checks for the same value, "local".
  const local = localLlm ? [{ value: "local", label: `Local LLM (${localLlm.model})` }] : [];
  return (
    <Modal
      open
      size="sm"
      title="New side chat"
      onClose={onClose}
      footer={
        <Button
          type="button"
          variant="primary"
          autoFocus
          disabled={add.isBusy}
          onClick={() =>
            add.run({ sessionId, model }, ({ children }) => {
              // Relies on the server adding new chats at the end of the list.
              const child = children.at(-1);
              if (child) onAdded(child.id);
            })
          }
        >
          Spawn child
        </Button>
      }
    >
      <Field
        label="Model"
        hint="Everything else — working dir, MCP config, permission stance — is inherited from this session."
      >
        <Select value={model} onChange={(event) => setModel(event.target.value)}>
          {optionsOf([...selectableModels, ...local])}
        </Select>
      </Field>
    </Modal>
  );
}
