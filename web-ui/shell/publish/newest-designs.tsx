import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";

/** What can be built on a client's site. Asked for each time, since an old version there is worse than none. */
export function useNewestDesigns() {
  const query = rpc.board.listDnas.useQuery(undefined, { gcTime: 0, retry: false });
  const failure = useReadFailure(query);
  return {
    /** Undefined while nobody knows them. */
    designs: query.error ? undefined : query.data,
    /** The gallery can take some seconds, in which an empty list would say that there are none. */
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
  /** The client's. */
  name: string;
}

/** A client may have several designs: "Landing page · Acme". */
export function designName({ title, name }: NamedDesign): string {
  return title && title !== name ? `${title} · ${name}` : name;
}
