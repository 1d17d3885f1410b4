import { keepPreviousData } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import { classNames } from "../../../kit/class-names.js";
import { Failure } from "../../../kit/failure.js";
import { Input } from "../../../kit/input.js";
import { Spinner } from "../../../kit/loading.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { largeAnswer, type RpcInputs, rpc } from "../../../kit/rpc.js";
import { useSettled } from "../../../shell/use-settled.js";
import type { Columns } from "../../editor/editor-controller.js";
import { SearchResults } from "./search-results.js";

type SearchRequest = RpcInputs["focus"]["files"]["search"];

const MIN_CHARS = 2;

const toggles = [
  { option: "caseSensitive", label: "Aa", title: "Match case" },
  { option: "wholeWord", label: "ab", title: "Whole word", className: "underline" },
  { option: "regex", label: ".*", title: "Regular expression" },
] as const;

interface SearchPanelProps {
  sessionId: string;
  onOpen: (path: string, line: number, columns?: Columns) => void;
  /** The latest request to search. Null if there was none yet. */
  asked: AskedSearch | null;
}

/** A request to search, after which the user can type at once. */
export interface AskedSearch {
  /** The text to search for. Empty to keep the previous one. */
  text: string;
}

export function SearchPanel({ sessionId, onOpen, asked }: SearchPanelProps) {
  const [options, setOptions] = useState({ caseSensitive: false, wholeWord: false, regex: false });
  const [query, setQuery] = useState("");
  const [include, setInclude] = useState("");
  const [exclude, setExclude] = useState("");
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const [taken, setTaken] = useState<AskedSearch | null>(null);
  if (asked !== taken) {
    setTaken(asked);
    if (asked?.text) setQuery(asked.text);
  }
  const box = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (!asked) return;
    box.current?.focus();
    // Otherwise the next search would be typed after the previous one.
    box.current?.select();
  }, [asked]);
  const request: SearchRequest = {
    sessionId,
    query,
    ...options,
    include: include.trim() || undefined,
    exclude: exclude.trim() || undefined,
  };
  const settled: SearchRequest = JSON.parse(useSettled(JSON.stringify(request)));
  const isLongEnough = query.trim().length >= MIN_CHARS;
  const isAsked = isLongEnough && settled.query.trim().length >= MIN_CHARS;
  const search = rpc.focus.files.search.useQuery(settled, {
    enabled: isAsked,
    retry: false,
    refetchOnWindowFocus: false,
    gcTime: 0,
    placeholderData: keepPreviousData,
    // Don't combine this with other requests, and cancel it when it is no longer needed, so that the server stops
    // searching too.
    trpc: { ...largeAnswer, abortOnUnmount: true },
  });
  const failure = useReadFailure(search);
  const toggle = (path: string) => {
    const next = new Set(closed);
    if (!next.delete(path)) next.add(path);
    setClosed(next);
  };
  return (
    <>
      <div className="flex flex-col gap-1.5 p-2">
        <div className="flex items-center gap-1">
          <Input
            ref={box}
            aria-label="Search"
            placeholder="Search"
            value={query}
            maxLength={1_000}
            spellCheck={false}
            onChange={(event) => setQuery(event.target.value)}
            className="min-w-0 flex-1"
          />
          {toggles.map(({ option, ...toggle }) => (
            <SearchToggle
              key={option}
              {...toggle}
              isOn={options[option]}
              onToggle={() => setOptions({ ...options, [option]: !options[option] })}
            />
          ))}
        </div>
        <Input
          aria-label="Files to include"
          placeholder="Files to include, e.g. *.php, src/**"
          value={include}
          maxLength={1_000}
          spellCheck={false}
          onChange={(event) => setInclude(event.target.value)}
        />
        <Input
          aria-label="Files to exclude"
          placeholder="Files to exclude"
          value={exclude}
          maxLength={1_000}
          spellCheck={false}
          onChange={(event) => setExclude(event.target.value)}
        />
      </div>
      {!isLongEnough && <p className="px-3 py-1 text-muted">Type at least two characters.</p>}
      {isAsked && failure && <Failure className="px-3 py-1">{failure}</Failure>}
      {isLongEnough && !(isAsked && (failure || search.data)) && <Spinner className="mx-3 my-1" />}
      {isAsked && !failure && search.data && (
        <SearchResults result={search.data} closed={closed} onToggle={toggle} onOpen={onOpen} />
      )}
    </>
  );
}

interface SearchToggleProps {
  label: string;
  title: string;
  isOn: boolean;
  className?: string;
  onToggle: () => void;
}

function SearchToggle({ label, title, isOn, className, onToggle }: SearchToggleProps) {
  return (
    <button
      type="button"
      title={title}
      aria-label={title}
      aria-pressed={isOn}
      onClick={onToggle}
      className={classNames(
        "size-7 shrink-0 rounded-control border font-mono text-label transition-colors",
        isOn
          ? "border-accent/60 bg-accent-soft text-ink"
          : "border-transparent text-muted hover:bg-surface-2 hover:text-ink",
        className,
      )}
    >
      {label}
    </button>
  );
}
