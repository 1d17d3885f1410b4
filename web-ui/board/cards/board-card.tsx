import { memo, useContext, useId, useRef, useState } from "react";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { Avatar } from "../../kit/avatar.js";
import { classNames } from "../../kit/class-names.js";
import { ContextMenu, isMenuKey, menuPoint, type Point } from "../../kit/context-menu.js";
import { useDragHint, useOpenHint } from "../../kit/drag/drag-context.js";
import { DragItem } from "../../kit/drag/drag-item.js";
import { Icon } from "../../kit/icon.js";
import { SurfaceCard } from "../../kit/surface-card.js";
import { toneTextClasses } from "../../kit/tone.js";
import { avatarColorClass } from "../../shell/card-texts.js";
import {
  cardState,
  promptPreview,
  type StatusLine,
  shortPath,
  statusLine,
} from "../../shell/cards/card-state.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { useBoard } from "../board-context.js";
import { MarksContext, useMarks } from "../board-marks.js";
import type { Owner } from "../board-records.js";
import type { CardFacts } from "../card-facts.js";
import { CardBadges } from "./card-badges.js";
import { CardTitle } from "./card-title.js";
import { CompleteButton } from "./complete-button.js";
import { pressCard } from "./press-card.js";
import { ResumeButton } from "./resume-button.js";
import { UpdatedAgo } from "./updated-ago.js";
import { useCardMenu } from "./use-card-menu.js";
import { useFocusHandover } from "./use-focus-handover.js";

interface BoardCardProps extends CardFacts {
  card: ListedCard;
  isAtGate: boolean;
  blocker: string | undefined;
}

/**
 * A card in any column but Done and the trash. It only gets the props that it needs, and renders again only when these
 * change.
 */
export const BoardCard = memo(function BoardCard(props: BoardCardProps) {
  const { card, session, focus, owner, isAtGate } = props;
  const board = useBoard();
  const marks = useContext(MarksContext);
  const isSelected = useMarks(({ selected }) => selected.includes(card.id));
  const isSource = useMarks(({ source }) => source === card.id);
  const hints = [useOpenHint(), useDragHint()];
  const element = useRef<HTMLDivElement>(null);
  useFocusHandover(element, card.id);
  const [menuAt, setMenuAt] = useState<Point | null>(null);
  const menu = useCardMenu(card, {
    isReadOnly: !!focus,
    isTakenUp: !!session && card.columnId !== BACKLOG_COLUMN,
  });

  const state = cardState(props);
  const line = statusLine(props);
  const lineId = useId();
  const preview = promptPreview(card);
  const path = session && ["running", "review", "paused"].includes(session.state) && session.workspacePath;
  const hasFailed = session?.state === "failed";
  const isWaiting = card.columnId === BACKLOG_COLUMN;
  const name = card.title || card.id;
  return (
    <DragItem id={card.id} label={name} data-card={card.id}>
      <SurfaceCard
        ref={element}
        role="group"
        tabIndex={0}
        aria-label={state.label ? `${name}, ${state.label}` : name}
        aria-describedby={[hasFailed && lineId, ...hints].filter(Boolean).join(" ")}
        data-chosen={isSelected || isSource}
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
          "flex cursor-pointer flex-col gap-1 p-2 select-none",
          "[contain-intrinsic-size:auto_8rem] [content-visibility:auto]",
          isSelected || isSource ? "ring-2 ring-accent" : "group-data-linking/board:ring-1 ring-accent/40",
        )}
      >
        <CardBadges {...props} state={state} isSelected={isSelected} />
        <CardTitle className="line-clamp-5 font-medium">{name}</CardTitle>
        {preview && (
          <p
            className={classNames(
              "font-mono text-label text-faint wrap-anywhere [unicode-bidi:plaintext]",
              isWaiting ? "line-clamp-2" : "line-clamp-1",
            )}
          >
            {preview}
          </p>
        )}
        {!line.isPlace && <Line id={lineId} line={line} />}
        {(owner || path) && (
          <div className="flex min-w-0 items-center justify-between gap-3">
            {owner && <OwnerName owner={owner} isMe={props.isPrimaryMe} worksInFocus={!!focus} />}
            {path && <FolderPath path={path} />}
          </div>
        )}
        <div className="flex min-w-0 flex-wrap items-center gap-1">
          {line.isPlace && <Line line={line} />}
          {isAtGate && !focus && hasFailed && <ResumeButton cardId={card.id} />}
          {isAtGate && !focus && !props.isElsewhere && <CompleteButton card={card} />}
          <UpdatedAgo updatedAt={card.updatedAt} />
        </div>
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

function Line({ id, line }: { id?: string; line: StatusLine }) {
  const { text, tone, icon, title = text, isPlace } = line;
  return (
    <p id={id} className={classNames("flex min-w-0 items-center gap-1 text-label", toneTextClasses[tone])}>
      {icon && <Icon name={icon} className="size-3!" />}
      <span title={title} className={isPlace ? "truncate" : "line-clamp-2 wrap-anywhere"}>
        {text}
      </span>
    </p>
  );
}

/** Cuts off the beginning of a long path, because paths differ at the end. */
function FolderPath({ path }: { path: string }) {
  return (
    <p title={path} dir="rtl" className="min-w-0 truncate font-mono text-label text-faint">
      <bdi dir="ltr">{shortPath(path)}</bdi>
    </p>
  );
}

interface OwnerNameProps {
  owner: Owner;
  isMe: boolean;
  worksInFocus: boolean;
}

function OwnerName({ owner, isMe, worksInFocus }: OwnerNameProps) {
  const { name, picture, color } = owner;
  return (
    <p
      title={worksInFocus ? `${name} works on this in Focus` : name}
      className="flex max-w-3/4 shrink-0 items-center gap-1.5 text-label text-muted"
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
        <span title="Primary is you" className="text-faint">
          you
        </span>
      )}
    </p>
  );
}
