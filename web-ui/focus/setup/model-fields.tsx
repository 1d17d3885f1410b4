/*
 * Shows the controls for the model a session's Claude spawns with, its effort, and the model of
 * its subagents. Nothing is held here: each control shows a value of the session record and hands
 * a change to chooseSetup with the session's id. A change names just the fields it touches, so the
 * other settings aren't part of the call.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { Field } from "../../kit/field.js";
import { optionsOf, Select } from "../../kit/select.js";
import { Switch } from "../../kit/switch.js";
import { chooseSetup } from "../session/setup-changes.js";
import { effortOf, efforts, modelChoicesWith, subagentModelChoices } from "./choices.js";

/**
 * The stored model is passed to the functions that build the choices, because a select needs an
 * option for its value. With "own" stored, "own" is offered last even though the list doesn't have
 * it.
 */
export function ModelFields({ session }: { session: FocusSession }) {
  // The last two fields depend on each other. Choosing the empty subagent model sends null for
  // both, because the switch is disabled without a model and a true left behind could not be
  // turned off there. The switch stores true or null, not false, because of `isOn || null`.
  const { id, model, effort, subagentModel, subagentModelForce } = session;
  return (
    <div className="grid grid-cols-[repeat(auto-fit,minmax(min(12rem,100%),1fr))] gap-4">
      <Field
        label="Model"
        help="Which Claude model the session spawns with (passed as --model). Higher tiers reason more deeply but cost more per token."
      >
        <Select value={model} onChange={({ target }) => chooseSetup(id, { model: target.value })}>
          {optionsOf(modelChoicesWith(model))}
        </Select>
      </Field>
      <Field
        label="Effort"
        help="Reasoning effort the session starts at, passed to Claude when the session starts. Higher means deeper thinking but slower and more tokens. Leave on (default) to keep your global setting."
      >
        <Select
          value={effort ?? ""}
          onChange={({ target }) => chooseSetup(id, { effort: effortOf(target.value) })}
        >
          <option value="">(default)</option>
          {optionsOf(efforts.map((value) => ({ value, label: value })))}
        </Select>
      </Field>
      <Field
        label="Subagent model"
        help="The model Claude's subagents, agent team teammates and workflow agents use when nothing else names one (sent as CLAUDE_CODE_SUBAGENT_MODEL at spawn). A model Claude names when it starts an agent, or the agent's own definition, comes first unless you turn on Use it for every subagent (CLAUDE_CODE_SUBAGENT_MODEL_FORCE, Claude Code 2.1.257 or later; before 2.1.251 the model alone already overrode both). A cheaper model here keeps a long session's delegated work cheaper."
      >
        <Select
          value={subagentModel ?? ""}
          onChange={({ target: { value } }) =>
            chooseSetup(
              id,
              value ? { subagentModel: value } : { subagentModel: null, subagentModelForce: null },
            )
          }
        >
          {optionsOf(subagentModelChoices(subagentModel))}
        </Select>
      </Field>
      <div className="self-end pb-1.5">
        <Switch
          label="Use it for every subagent"
          checked={subagentModelForce === true}
          disabled={!subagentModel}
          onChange={(isOn) => chooseSetup(id, { subagentModelForce: isOn || null })}
        />
      </div>
    </div>
  );
}
