import { Button } from "../../kit/button.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";

/** Search other boards only from this length on, because a shorter text would match almost every card. */
const MIN_LOOKUP = 3;

interface NoMatchProps {
  search: string;
  /** The slug of this board's project. */
  projectSlug: string | undefined;
  onOpen: (cardId: string) => void;
  onOpenElsewhere: (projectSlug: string, cardId: string) => void;
}

/**
 * Shown if no card matches the search. Also looks for the card on other boards. It covers the empty columns, so that
 * nothing moves while the user types.
 */
export function NoMatch({ search, projectSlug, onOpen, onOpenElsewhere }: NoMatchProps) {
  const query = search.trim();
  const found = rpc.board.findCardById.useQuery(
    { query },
    { enabled: query.length >= MIN_LOOKUP, retry: false },
  ).data;
  const here = rpc.project.list.useQuery().data;
  const isElsewhere = ({ project_slug }: FoundCard) =>
    here?.every(({ slug }) => slug !== project_slug) === true;
  const open = ({ id, project_slug }: FoundCard) =>
    project_slug === projectSlug ? onOpen(id) : onOpenElsewhere(project_slug, id);
  return (
    <div
      role="status"
      className="pointer-events-none absolute inset-x-4 top-32 bottom-0 z-1 flex flex-col items-center gap-1 overflow-y-auto"
    >
      <p className="text-muted wrap-anywhere">{`No cards match "${search}" on this board.`}</p>
      {found?.map((card) => (
        <Button
          key={`${card.project_slug}/${card.id}`}
          type="button"
          variant="ghost"
          size="sm"
          className="pointer-events-auto"
          disabled={isElsewhere(card)}
          onClick={() => open(card)}
        >
          <span className="font-mono text-faint">{card.id}</span>
          <span className="truncate text-ink">{card.title}</span>
          <span className="truncate">{`— ${card.project_name}, ${card.column_id}`}</span>
          {isElsewhere(card) && <span>Join this project to open the card</span>}
        </Button>
      ))}
    </div>
  );
}

type FoundCard = RpcOutputs["board"]["findCardById"][number];
