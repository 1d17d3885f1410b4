import { memo, startTransition, useEffect, useMemo, useState } from "react";
import { ExchangeView } from "./exchange-view.js";
import { type Exchange, portionsOf } from "./turns.js";

const FIRST_PORTIONS = 2;
/** How long to wait before adding the next part, in browsers without `requestIdleCallback`. */
const PAUSE_MS = 50;

/** Shows the end of a long conversation first, and adds the earlier parts while the page is idle. */
export const EarlierExchanges = memo(function EarlierExchanges({
  exchanges,
}: {
  exchanges: readonly Exchange[];
}) {
  const portions = useMemo(() => portionsOf(exchanges), [exchanges]);
  const [count, setCount] = useState(FIRST_PORTIONS);
  const hasMore = count < portions.length;
  useEffect(() => {
    if (!hasMore) return;
    const more = () => startTransition(() => setCount(count + 1));
    if (!window.requestIdleCallback) {
      const timer = setTimeout(more, PAUSE_MS);
      return () => clearTimeout(timer);
    }
    const request = requestIdleCallback(more);
    return () => cancelIdleCallback(request);
  }, [hasMore, count]);
  return portions.slice(-count).map((portion) => <Portion key={portion[0]?.id} exchanges={portion} />);
});

const Portion = memo(function Portion({ exchanges }: { exchanges: readonly Exchange[] }) {
  return (
    <div className="flex flex-col gap-3 pb-3 [contain-intrinsic-block-size:auto_60rem] [content-visibility:auto]">
      {exchanges.map((exchange) => (
        <ExchangeView key={exchange.id} {...exchange} />
      ))}
    </div>
  );
});
