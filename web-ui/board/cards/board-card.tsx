import { Children, memo, type ReactNode, useContext, useRef, useState } from "react";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { Avatar } from "../../kit/avatar.js";
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { ContextMenu, isMenuKey, menuPoint, type Point } from "../../kit/context-menu.js";
import { useDragHint } from "../../kit/drag/drag-context.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { Icon } from "../../kit/icon.js";
import { SurfaceCard } from "../../kit/surface-card.js";
import { toneTextClasses } from "../../kit/tone.js";
import { avatarColorClass } from "../../shell/card-texts.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { useBoard } from "../board-context.js";
import { MarksContext, useMarks } from "../board-marks.js";
import type { Owner } from "../board-records.js";
import type { CardFacts } from "../card-facts.js";
import { CardBadges } from "./card-badges.js";
import { cardState, promptPreview, type StatusLine, shortPath, statusLine } from "./card-state.js";
import { CompleteButton } from "./complete-button.js";
import { pressCard } from "./press-card.js";
import { ResumeButton } from "./resume-button.js";
import { UpdatedAgo } from "./updated-ago.js";
import { useCardMenu } from "./use-card-menu.js";
import { useFocusHeir } from "./use-focus-heir.js";

interface BoardCardProps extends CardFacts {
  card: ListedCard;
  isAtGate: boolean;
  blocker: string | undefined;
}

/** A card of any column but Done. Takes only what concerns it, and is drawn again only when that changes. */
export const BoardCard = memo(function BoardCard(props: BoardCardProps) {
  const { card, session, focus, owner, isAtGate } = props;
  const board = useBoard();
  const marks = useContext(MarksContext);
  const isSelected = useMarks(({ selected }) => selected.includes(card.id));
  const isSource = useMarks(({ source }) => source === card.id);
  const hint = useDragHint();
  const element = useRef<HTMLDivElement>(null);
  useFocusHeir(element);
  const [menuAt, setMenuAt] = useState<Point | null>(null);
  const menu = useCardMenu(card, {
    isReadOnly: !!focus,
    isTakenUp: !!session && card.columnId !== BACKLOG_COLUMN,
  });

  const state = cardState(props);
  const line = statusLine(props);
  const preview = promptPreview(card);
  const path = session && ["running", "review", "paused"].includes(session.state) && session.workspacePath;
  const isCompletable = isAtGate && !focus;
  const name = card.title || card.id;
  return (
    <DragItem id={card.id} label={name} data-card={card.id}>
      <SurfaceCard
        ref={element}
        role="group"
        tabIndex={0}
        aria-label={state.label ? `${name}, ${state.label}` : name}
        aria-describedby={hint}
        tone={state.tone === "neutral" ? undefined : state.tone}
        pulse={state.pulse}
        onClick={(event) => pressCard(event, { id: card.id, focus }, board, marks)}
        onKeyDown={(event) => {
          if (event.target !== event.currentTarget) return;
          if (isMenuKey(event)) setMenuAt(menuPoint(event.currentTarget));
          else if (event.key === "Enter") pressCard(event, { id: card.id, focus }, board, marks);
          else return;
          event.preventDefault();
        }}
        onContextMenu={(event) => {
          event.preventDefault();
          setMenuAt({ x: event.clientX, y: event.clientY });
        }}
        onMouseEnter={() => marks.hover(card.id)}
        onMouseLeave={() => marks.leave(card.id)}
        className={classNames(
          "flex cursor-pointer flex-col gap-1 px-2.5 py-2 select-none",
          "[contain-intrinsic-size:auto_8rem] [content-visibility:auto]",
          isSelected || isSource ? "ring-2 ring-accent" : "group-data-linking/board:ring-1 ring-accent/40",
        )}
      >
        <CardBadges {...props} state={state} isSelected={isSelected} />
        <p title={name} className="line-clamp-3 font-medium wrap-anywhere">
          {name}
        </p>
        {preview && <p className="line-clamp-2 font-mono text-label text-faint wrap-anywhere">{preview}</p>}
        <CardFoot updatedAt={card.updatedAt}>
          <Line line={line} />
          {owner && <OwnerRow owner={owner} isMe={props.isPrimaryMe} worksInFocus={!!focus} />}
          {path && (
            <p title={path} className="flex min-w-0 grow basis-16 text-label text-faint">
              <FolderPath>{shortPath(path)}</FolderPath>
            </p>
          )}
          {/* Beside the time, nothing would be left of the folder's name. */}
          {path && !isCompletable && <span />}
          {isCompletable && (
            <span className="flex gap-1">
              {session?.state === "failed" && <ResumeButton cardId={card.id} />}
              <CompleteButton card={card} />
            </span>
          )}
        </CardFoot>
      </SurfaceCard>
      {menuAt && (
        <ContextMenu
          at={menuAt}
          label={name}
          items={menu}
          note={focus ? "Read-only · managed by Focus" : undefined}
          onClose={() => setMenuAt(null)}
        />
      )}
    </DragItem>
  );
});

/** The time stands at the end of the last line. Names and places give it room; below a sentence it has its own. */
function CardFoot({ updatedAt, children }: { updatedAt: string; children: ReactNode }) {
  const lines = Children.toArray(children);
  return Children.map(lines, (line, index) => (
    <div className="flex min-w-0 flex-wrap items-center gap-x-1 gap-y-1">
      {line}
      {index === lines.length - 1 && <UpdatedAgo updatedAt={updatedAt} />}
    </div>
  ));
}

function Line({ line }: { line: StatusLine }) {
  const { text, tone, icon, title = text, isPlace } = line;
  return (
    <p
      className={classNames(
        "flex min-w-0 items-center gap-1 text-label",
        isPlace && "grow basis-26",
        toneTextClasses[tone],
      )}
    >
      {icon && <Icon name={icon} className="size-3!" />}
      <span title={title} className={isPlace ? "truncate" : "line-clamp-2 wrap-anywhere"}>
        {text}
      </span>
    </p>
  );
}

/** Its end tells one from another, so it is cut at its beginning. */
function FolderPath({ children }: { children: string }) {
  return (
    <span dir="rtl" className="truncate font-mono">
      <bdi dir="ltr">{children}</bdi>
    </span>
  );
}

interface OwnerRowProps {
  owner: Owner;
  isMe: boolean;
  worksInFocus: boolean;
}

function OwnerRow({ owner, isMe, worksInFocus }: OwnerRowProps) {
  const { name, picture, color } = owner;
  return (
    <p
      title={worksInFocus ? `${name} works on this in Focus` : name}
      className="flex min-w-0 grow basis-16 items-center gap-1.5 text-label text-muted"
    >
      <Avatar
        size="xs"
        name={name}
        picture={picture}
        color={color}
        fallbackClassName={avatarColorClass(name)}
      />
      <span className="truncate">{name}</span>
      {isMe && (
        <Badge tone="accent" title="Primary is you" className="px-1.5! py-0! font-medium!">
          you
        </Badge>
      )}
    </p>
  );
}
