/*
 * Lists the skills found for the session's working directory and lets the user send one to the
 * running session. The query result is filtered by id and description, grouped by source, and
 * drawn as one SkillButton per skill. The panel works out once whether something prevents sending
 * and passes that obstacle down to the buttons. A click sends an ordinary text message that asks
 * for the skill to be loaded.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Badge } from "../../../kit/badge.js";
import { obstacleProps } from "../../../kit/button.js";
import { Failure } from "../../../kit/failure.js";
import { Icon } from "../../../kit/icon.js";
import { Spinner } from "../../../kit/loading.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { SearchInput } from "../../../kit/search-input.js";
import { sendText, useIsSending } from "../../model/send-text.js";
import { type GroupedSkill, groupSkillsBySource } from "../../model/skill-groups.js";

interface SkillsLoaderPanelProps {
  session: FocusSession;
  running: boolean;
}

export function SkillsLoaderPanel({ session, running }: SkillsLoaderPanelProps) {
  const { id: sessionId, runtime, workingProjectDir } = session;
  // A directory of only spaces counts as not set, both for the query and for the hint below.
  const dir = workingProjectDir.trim();
  const [filter, setFilter] = useState("");
  // Without a directory, skipToken keeps the query from running. The hook itself must still be
  // called, so the early return has to stay below the hooks.
  const skills = rpc.focus.listSkills.useQuery(dir ? { dir } : skipToken);
  const failure = useReadFailure(skills);
  if (!dir) {
    return (
      <p className="px-3 py-4 text-muted">
        Set a working project directory — skills are discovered from it and its parents.
      </p>
    );
  }
  const isLocal = runtime === "local";
  // Shown only when there is an obstacle, so the second text never appears for a running session.
  const note = isLocal
    ? "Local sessions have no terminal to load skills into."
    : "Spawn the session to load skills into it.";
  // Being local comes first: such a session can't load skills even while it is running. Null means
  // that nothing prevents sending.
  const obstacle = isLocal ? "Local sessions have no terminal" : running ? null : "Session is not running";
  // An empty filter matches every skill, because each id includes the empty text.
  const wanted = filter.trim().toLowerCase();
  // Stays undefined until data has arrived, which tells loading (the spinner) from an empty list
  // (the message). A skill without a description is matched by its id alone.
  const found = skills.data?.filter(({ id, description }) =>
    [id, description].some((text) => text?.toLowerCase().includes(wanted)),
  );
  return (
    <>
      <div className="flex flex-col gap-2 border-b border-hairline p-3">
        {obstacle && <p className="text-muted">{note}</p>}
        <SearchInput
          value={filter}
          onChange={setFilter}
          placeholder="Filter skills…"
          aria-label="Filter skills"
        />
      </div>
      <Failure className="px-3 py-4">{failure}</Failure>
      {!found && !failure && <Spinner className="m-4" />}
      {found?.length === 0 && (
        <p className="px-3 py-4 text-muted">{wanted ? "No skills match the filter." : "No skills found."}</p>
      )}
      {groupSkillsBySource(found ?? []).map((group) => (
        <section key={group.label} className="py-2">
          <h4 className="px-3 pb-1 text-label font-semibold text-muted uppercase">{group.label}</h4>
          {group.skills.map((skill) => (
            <SkillButton
              key={skill.id}
              sessionId={sessionId}
              skill={skill}
              isPrimed={session.skills.includes(skill.id)}
              obstacle={obstacle}
            />
          ))}
        </section>
      ))}
    </>
  );
}

interface SkillButtonProps {
  sessionId: string;
  skill: GroupedSkill;
  /**
   * Whether the session's own list of skills has this one. It only adds a badge, and the skill can
   * still be sent again.
   */
  isPrimed: boolean;
  obstacle: string | null;
}

function SkillButton({ sessionId, skill, isPrimed, obstacle }: SkillButtonProps) {
  const { id, description } = skill;
  // This exact text is both the message and what useIsSending looks for. If the two differed, the
  // button would not be disabled while its message is on the way.
  const text = `Load this skill now and use it for the work ahead: ${id}.`;
  const isSending = useIsSending(sessionId, text);
  // The obstacle's props are spread after onClick and title, so they win wherever both set the
  // same prop.
  return (
    <button
      type="button"
      disabled={isSending}
      title={description || `Load ${id} now`}
      onClick={() => void sendText(sessionId, text, `Loading ${id}`)}
      {...(obstacle !== null && obstacleProps(obstacle))}
      className="group focus-inset flex min-h-8 w-full items-center gap-2 px-3 text-left transition-colors hover:bg-surface-2 disabled:opacity-50 aria-disabled:cursor-not-allowed aria-disabled:opacity-50"
    >
      <Icon name="layers" className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1 truncate">{id}</span>
      {isPrimed && <Badge title="Already primed at spawn from the Skills tab">primed</Badge>}
      <Icon name="send" className="shrink-0 text-muted opacity-0 group-hover:opacity-100" />
    </button>
  );
}
