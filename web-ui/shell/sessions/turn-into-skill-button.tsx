import { Button, type ButtonSize } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { TURN_INTO_SKILL_LABEL } from "../session-actions.js";
import { useCanTurnIntoSkill, useTurnIntoSkill } from "../session-procedures.js";

export interface TurnIntoSkillButtonProps {
  slug: string;
  cardId: string;
  /** The state of the session. */
  state: string;
  size?: ButtonSize;
}

/** Shows nothing if the session can't be turned into a skill. */
export function TurnIntoSkillButton({ slug, cardId, state, size }: TurnIntoSkillButtonProps) {
  const canTurn = useCanTurnIntoSkill(slug, cardId, { state });
  const { isStarting, start } = useTurnIntoSkill(slug, cardId);
  if (!canTurn) return null;
  return (
    <Button
      type="button"
      size={size}
      disabled={isStarting}
      title="Start an Agent run that turns this session into a chip your organization can run again."
      onClick={start}
    >
      {isStarting ? <Spinner /> : <Icon name="layers" />}
      {TURN_INTO_SKILL_LABEL}
    </Button>
  );
}
