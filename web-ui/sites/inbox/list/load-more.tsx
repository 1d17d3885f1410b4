/*
 * Shows the button that appends the next page of a search to the cached list, and reports a
 * failure as a toast.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Spinner } from "../../../kit/loading.js";
import { showToast } from "../../../kit/toast-store.js";
import { readNextPage } from "./thread-list.js";

export function LoadMore({ query }: { query: string }) {
  const [isLoading, setLoading] = useState(false);
  const load = async () => {
    setLoading(true);
    try {
      await readNextPage(query);
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
    // Also reached after an error, because the catch block doesn't rethrow. The button can then be
    // used to try again.
    setLoading(false);
  };
  return (
    <div className="flex justify-center p-3">
      <Button type="button" size="sm" aria-disabled={isLoading} onClick={() => !isLoading && void load()}>
        {isLoading && <Spinner />}
        Load more
      </Button>
    </div>
  );
}
