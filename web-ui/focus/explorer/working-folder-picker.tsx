/*
 * Asks for the session's working folder, either through a board project or as any directory. Both
 * ways end in `choose`, which hands the path to chooseSetup for this session. The component keeps
 * no choice of its own, so both inputs have a fixed empty value, and it stays on screen until its
 * parent stops rendering it.
 */
import { Select } from "../../kit/select.js";
import { DirPicker } from "../../shell/pickers/dir-picker.js";
import { useBoardProjects } from "../launcher/session-list.js";
import { chooseSetup } from "../session/setup-changes.js";

/** Shown instead of the editor until the session has a folder. */
export function WorkingFolderPicker({ sessionId }: { sessionId: string }) {
  const projects = useBoardProjects();
  const choose = (workingProjectDir: string) => {
    // The Select yields an empty path for its placeholder option, or for an id that isn't among
    // the projects. It means that nothing was chosen, so the setup stays as it is.
    if (workingProjectDir !== "") chooseSetup(sessionId, { workingProjectDir });
  };
  return (
    <section
      data-help="focus#folder"
      className="flex min-h-0 flex-1 flex-col items-center overflow-y-auto p-6 text-center"
    >
      <div className="my-auto flex w-full max-w-112 flex-col gap-3">
        <h2 className="text-title">Choose a working project directory</h2>
        <p className="text-muted">The editor, the file tree, and Claude all work inside this folder.</p>
        {projects.length > 0 && (
          <>
            <Select
              aria-label="Board project"
              value=""
              onChange={({ target }) =>
                choose(projects.find(({ id }) => id === target.value)?.repoPath ?? "")
              }
            >
              <option value="">Start in a project…</option>
              {projects.map(({ id, name }) => (
                <option key={id} value={id}>
                  {name}
                </option>
              ))}
            </Select>
            <p className="text-label text-muted">or choose any folder</p>
          </>
        )}
        <DirPicker label="Working project directory" value="" onCommit={choose} />
      </div>
    </section>
  );
}
