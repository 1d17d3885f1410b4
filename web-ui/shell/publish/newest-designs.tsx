import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";

/**
 * Loads the designs that can be built on a client's site. Never uses cached ones, because building an old version would
 * be worse than building none.
 */
export function useNewestDesigns() {
  const query = rpc.board.listDnas.useQuery(undefined, { gcTime: 0, retry: false });
  const failure = useReadFailure(query);
  return {
    /** Undefined until the designs are loaded, and after a failure. */
    designs: query.error ? undefined : query.data,
    /**
     * Whether to show that the designs are still loading. That can take some seconds, and an empty list would look as
     * if there were no designs.
     */
    isLoading: query.isFetching && query.data === undefined,
    failure: failure && <Unread text={failure} onTryAgain={() => void query.refetch()} />,
  };
}

function Unread({ text, onTryAgain }: { text: string; onTryAgain: () => void }) {
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
      <Failure>{`Couldn't load the designs. ${text}`}</Failure>
      <Button type="button" size="sm" onClick={onTryAgain}>
        Try again
      </Button>
    </div>
  );
}

interface NamedDesign {
  title?: string | undefined;
  /** The client's name. */
  name: string;
}

/**
 * Returns the client's name after the design's title, because a client may have several designs: "Landing page · Acme".
 */
export function designName({ title, name }: NamedDesign): string {
  return title && title !== name ? `${title} · ${name}` : name;
}
