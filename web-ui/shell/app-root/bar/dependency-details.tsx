import type { ReactNode } from "react";
import { Button } from "../../../kit/button.js";
import { CopyButton } from "../../../kit/copy-button.js";
import { Modal } from "../../../kit/modal.js";
import { TextWithSettingsPaths } from "../../../kit/text-with-settings-paths.js";
import { commandsIn, type DependencyBannerState } from "./dependency-banner-state.js";

interface DependencyDetailsProps {
  banner: DependencyBannerState;
  /** The id of the problem whose installation is running. Null if there is none. */
  installing: string | null;
  /** Why the last installation failed. Null if it didn't. */
  failure: ReactNode;
  onInstall: (id: string) => void;
  onClose: () => void;
}

/** Lists the missing tools and how to get each of them: with a button, or with a command for a terminal. */
export function DependencyDetails(props: DependencyDetailsProps) {
  const { banner, installing, failure, onInstall, onClose } = props;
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
            {remedy && !commandsIn(remedy).includes(remedy) && (
              <p>
                <TextWithSettingsPaths>{`Fix: ${remedy}`}</TextWithSettingsPaths>
              </p>
            )}
            {remedy &&
              commandsIn(remedy).map((command) => (
                <div key={command} className="flex items-center gap-2">
                  <code className="min-w-0 flex-1 rounded-control bg-surface-2 px-2 py-1 font-mono text-label">
                    {command}
                  </code>
                  <CopyButton text={command} label="Copy" size="sm" />
                </div>
              ))}
            {banner.installable.includes(id) && (
              <Button
                type="button"
                size="sm"
                className="self-start"
                disabled={installing !== null}
                onClick={() => onInstall(id)}
              >
                {installing === id ? "Installing…" : "Install"}
              </Button>
            )}
          </li>
        ))}
      </ul>
      {failure && (
        <p role="alert" className="mt-5 text-blocked wrap-anywhere">
          {failure}
        </p>
      )}
    </Modal>
  );
}
