import { Button } from "../../kit/button.js";
import { Icon, type IconName } from "../../kit/icon.js";

interface RailHeaderProps {
  isMineOnly: boolean;
  isMeKnown: boolean;
  onMineOnly: () => void;
  onFoldAll: (isOpen: boolean) => void;
  onCollapse: () => void;
  onBack: () => void;
}

export function RailHeader(props: RailHeaderProps) {
  const { isMineOnly, isMeKnown } = props;
  const mineTitle = isMineOnly
    ? "Showing only your cards. Click to show everyone's"
    : isMeKnown
      ? "Show only your cards"
      : "Your name is unknown, so there is nothing to filter to";
  return (
    <div className="flex h-10 shrink-0 items-center px-1.5">
      <Button type="button" variant="ghost" size="sm" className="mr-auto px-2!" onClick={props.onBack}>
        ← Back to board
      </Button>
      {/* A disabled button shows no title of its own. */}
      <span title={mineTitle}>
        <Button
          type="button"
          variant="icon"
          aria-label="Show only my cards"
          aria-pressed={isMineOnly}
          disabled={!isMeKnown}
          onClick={props.onMineOnly}
          className={isMineOnly ? "size-7! bg-accent-soft text-ink!" : "size-7!"}
        >
          <Icon name="user" className="size-3.5" />
        </Button>
      </span>
      <HeaderButton label="Expand all columns" icon="angles-down" onClick={() => props.onFoldAll(true)} />
      <HeaderButton label="Collapse all columns" icon="angles-up" onClick={() => props.onFoldAll(false)} />
      <Button
        type="button"
        variant="icon"
        title="Collapse task list"
        aria-label="Collapse task list"
        onClick={props.onCollapse}
        className="size-7!"
      >
        ‹‹
      </Button>
    </div>
  );
}

function HeaderButton({ label, icon, onClick }: { label: string; icon: IconName; onClick: () => void }) {
  return (
    <Button
      type="button"
      variant="icon"
      title={label}
      aria-label={label}
      onClick={onClick}
      className="size-7!"
    >
      <Icon name={icon} className="size-3" />
    </Button>
  );
}
