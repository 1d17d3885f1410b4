import { useEffect, useRef, useState } from "react";
import { failedRegex, type RegexRequest, type RegexResult, runRegex } from "./run-regex.js";

const TIMEOUT_MS = 1_500;
const TOO_SLOW = "The pattern took too long on this text (over 1.5 s), so the tester stopped it.";

/** Runs patterns in a worker. A new pattern stops the previous one instead of waiting for it. */
class RegexRunner {
  private worker: Worker | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isBusy = false;
  private lastId = 0;

  run(request: RegexRequest, report: (result: RegexResult) => void): void {
    if (typeof Worker === "undefined") {
      report(runRegex(request));
      return;
    }
    if (this.isBusy) this.stop();
    this.worker ??= new Worker(new URL("./regex-worker.js", import.meta.url), { type: "module" });
    this.lastId += 1;
    const id = this.lastId;
    this.isBusy = true;
    this.worker.onmessage = ({ data }: MessageEvent<{ id: number; result: RegexResult }>) => {
      if (data.id !== this.lastId) return;
      clearTimeout(this.timer);
      this.isBusy = false;
      report(data.result);
    };
    this.timer = setTimeout(() => {
      this.stop();
      report(failedRegex(TOO_SLOW));
    }, TIMEOUT_MS);
    this.worker.postMessage({ id, ...request });
  }

  readonly stop = (): void => {
    clearTimeout(this.timer);
    this.worker?.terminate();
    this.worker = null;
    this.isBusy = false;
  };
}

/**
 * Returns the latest result, even if it still belongs to the previous pattern. Null if there is no result yet, or if
 * the pattern is empty.
 */
export function useRegexResult({
  pattern,
  flags,
  text,
  replacement,
}: Required<RegexRequest>): RegexResult | null {
  const runner = useRef<RegexRunner>(null);
  const [result, setResult] = useState<RegexResult | null>(null);
  useEffect(() => {
    if (pattern === "") {
      runner.current?.stop();
      setResult(null);
      return;
    }
    runner.current ??= new RegexRunner();
    runner.current.run({ pattern, flags, text, ...(replacement && { replacement }) }, setResult);
  }, [pattern, flags, text, replacement]);
  useEffect(() => () => runner.current?.stop(), []);
  return result;
}
