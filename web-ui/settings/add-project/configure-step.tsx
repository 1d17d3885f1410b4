/*
 * Draws the setting groups that configureSections picks for a registered project. The stored
 * project is read by its slug, and ReadState holds the sections back until it is there, because
 * each group's body needs it. A second query, for projects with drafted instructions only, adds a
 * note above the sections.
 */
import { skipToken } from "@tanstack/react-query";
import { rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { AccentGroup } from "../dialog/settings-section.js";
import { projectGroups } from "../project/groups.js";
import { configureSections } from "./configure-sections.js";
import type { RegisteredProject } from "./use-brain-step.js";

/** Shows the project's most important settings. */
export function ConfigureStep({ project }: { project: RegisteredProject }) {
  const { slug, draftsInstructions } = project;
  const record = rpc.project.get.useQuery({ slug });
  // With skipToken the query doesn't run, so shape stays undefined and there is no note. The note
  // waits for the answer because its wording depends on it: "and commit it" appears only for the
  // kind "single".
  const shape = rpc.project.repoShape.useQuery(draftsInstructions ? { slug } : skipToken).data;
  return (
    <ReadState query={record}>
      {(stored) => (
        <div className="flex flex-col gap-8">
          {shape && (
            <p className="note-width text-muted">
              Claude writes a CLAUDE.md into the project's folder: what agents have to know of it. Look it
              over{shape.kind === "single" && " and commit it"}. Cards read it from then on.
            </p>
          )}
          {configureSections(project).map(({ title, entries }) => (
            <section key={title} aria-label={title}>
              <h3 className="mb-4 text-title">{title}</h3>
              <div className="flex flex-col gap-6">
                {entries.map(({ key, heading }) => {
                  // The table of sections holds only keys and headings, so the component is looked
                  // up here. A key that has no group draws nothing.
                  const group = projectGroups.find((other) => other.key === key);
                  return (
                    group && (
                      <AccentGroup key={key} label={heading}>
                        <group.Body project={stored} />
                      </AccentGroup>
                    )
                  );
                })}
              </div>
            </section>
          ))}
        </div>
      )}
    </ReadState>
  );
}
