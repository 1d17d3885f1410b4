/*
 * Searches tickets by keyword and lists the matches. What the user types and what is searched for
 * are separate states, so the server is asked on Enter or a click and not with each keystroke.
 */
import { skipToken } from "@tanstack/react-query";
import { type ReactNode, useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { type PickProps, TicketList } from "./ticket-list.js";

interface TicketSearchProps extends PickProps {
  showFailure: (failure: string | null) => ReactNode;
  onSearch: () => void;
}

export function TicketSearch({ showFailure, onSearch, ...picking }: TicketSearchProps) {
  const [text, setText] = useState("");
  const [query, setQuery] = useState("");
  const found = rpc.teamwork.searchTickets.useQuery(query ? { query } : skipToken, { retry: false });
  const isSearching = found.isFetching;
  const search = () => {
    const words = text.trim();
    // The parent clears the error of an earlier pick here, as that would hide an error of this
    // search.
    onSearch();
    // Setting the same query again changes nothing, so a repeated search needs an explicit
    // refetch: with the query "login", the text " login " is trimmed to equal it. Empty text
    // instead sets an empty query, which skips the request and brings the hint back.
    if (words && words === query) void found.refetch();
    setQuery(words);
  };
  return (
    <>
      <div className="flex gap-2">
        <Input
          autoFocus
          value={text}
          placeholder="Search your assigned tickets..."
          aria-label="Search your assigned tickets"
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            // An Enter that only confirms composed characters, as in Japanese input, must not
            // start a search.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) search();
          }}
        />
        <Button type="button" disabled={isSearching} onClick={search}>
          {isSearching ? "Searching…" : "Search"}
        </Button>
      </div>
      {showFailure(found.error && errorSentence(found.error, "Failed to search tickets."))}
      {isSearching && <p className="text-muted">Searching your tickets…</p>}
      {!query && (
        <p className="text-muted">
          Type a keyword and hit Search, or switch to Browse to drill down by project.
        </p>
      )}
      {!isSearching && found.data?.length === 0 && <p className="text-muted">No matching tickets found.</p>}
      {!isSearching && found.data && found.data.length > 0 && (
        <TicketList tickets={found.data} {...picking} />
      )}
    </>
  );
}
