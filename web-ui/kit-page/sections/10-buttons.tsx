import { Button, type ButtonVariant } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { LinkButton } from "../../kit/link-button.js";
import { LONG_TEXT, Row } from "../row.js";

export const title = "Buttons";

const variants: ButtonVariant[] = ["primary", "secondary", "done", "danger", "ghost"];

export default function Buttons() {
  return (
    <>
      {variants.map((variant) => (
        <Row key={variant} label={variant}>
          <Button variant={variant}>Save changes</Button>
          <Button variant={variant} size="sm">
            Save changes
          </Button>
          <Button variant={variant} size="sm">
            <Icon name="plus" /> Project
          </Button>
          <Button variant={variant} disabled>
            Disabled
          </Button>
        </Row>
      ))}
      <Row label="one of several">
        {["All", "Mine", "Review"].map((choice) => (
          <Button key={choice} size="sm" aria-pressed={choice === "All"}>
            {choice}
          </Button>
        ))}
        <Button size="sm" aria-pressed={false} disabled>
          Disabled
        </Button>
      </Row>
      <Row label="icon">
        <Button variant="icon" aria-label="Search" title="Search">
          <Icon name="search" />
        </Button>
        <Button variant="icon" aria-label="Settings" title="Settings" disabled>
          <Icon name="gear" />
        </Button>
      </Row>
      <Row label="within a text">
        <LinkButton>Show all</LinkButton>
        <LinkButton disabled>Disabled</LinkButton>
      </Row>
      <Row label="with an obstacle">
        <Button obstacle="Give the task a title.">Create</Button>
        <Button variant="primary" obstacle="Give the task a title.">
          Start Task
        </Button>
      </Row>
      <Row label="too long">
        <Button title={LONG_TEXT}>{LONG_TEXT}</Button>
      </Row>
    </>
  );
}
