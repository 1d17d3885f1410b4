import { Button } from "../../../kit/button.js";
import { CopyButton } from "../../../kit/copy-button.js";
import { Modal } from "../../../kit/modal.js";
import { commandsIn, type DependencyBannerState } from "./dependency-banner-state.js";

interface DependencyDetailsProps {
  banner: DependencyBannerState;
  onClose: () => void;
}

/** What the banner has no room for: each text whole, and the commands to take along into a terminal. */
export function DependencyDetails({ banner, onClose }: DependencyDetailsProps) {
  return (
    <Modal
      open
      size="lg"
      title="Missing tools"
      onClose={onClose}
      footer={
        <Button type="button" onClick={onClose}>
          Close
        </Button>
      }
    >
      <ul className="flex flex-col gap-5">
        {banner.problems.map(({ id, label, consequence, remedy }) => (
          <li key={id} className="flex flex-col gap-1.5 wrap-anywhere">
            <h3 className="font-medium">{label}</h3>
            {consequence && <p className="text-muted">{consequence}</p>}
            {remedy && !commandsIn(remedy).includes(remedy) && <p>{`Fix: ${remedy}`}</p>}
            {remedy &&
              commandsIn(remedy).map((command) => (
                <div key={command} className="flex items-center gap-2">
                  <code className="min-w-0 flex-1 rounded-control bg-surface-2 px-2 py-1 font-mono text-label">
                    {command}
                  </code>
                  <CopyButton text={command} label="Copy" size="sm" />
                </div>
              ))}
          </li>
        ))}
      </ul>
    </Modal>
  );
}
