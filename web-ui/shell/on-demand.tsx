import { Component, type ComponentType, type ReactNode, useEffect, useState } from "react";
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Spinner } from "../kit/loading.js";

/** A screen that is there sooner shows no waiting at all. */
const WAITING_DELAY_MS = 200;

/**
 * Makes a screen whose files are fetched when it is shown for the first time. When they can't be had, or when it
 * fails while drawing, it says so in its own place and everything around it works on. Shown again, it tries again.
 * Call it once, at the top of a module; a screen that shows one thing after another gets a `key` from its caller.
 *
 *     export const GitHistory = onDemand(() => import("../card/git-history.js").then((file) => file.GitHistory));
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  waiting: ReactNode = <Waiting />,
): ComponentType<Props> {
  const source: ScreenSource<Props> = { load };
  return (props) => (
    <ScreenBoundary>
      <LoadedScreen source={source} waiting={waiting} screenProps={props} />
    </ScreenBoundary>
  );
}

interface ScreenSource<Props> {
  load: () => Promise<ComponentType<Props>>;
  /** Kept for the life of the page. */
  screen?: ComponentType<Props>;
}

interface LoadedScreenProps<Props> {
  source: ScreenSource<Props>;
  waiting: ReactNode;
  screenProps: Props;
}

function LoadedScreen<Props extends object>({ source, waiting, screenProps }: LoadedScreenProps<Props>) {
  const [Screen, setScreen] = useState(() => source.screen);
  const [failure, setFailure] = useState<{ reason: unknown }>();
  useEffect(() => {
    if (Screen) return;
    let isShown = true;
    source.load().then(
      (screen) => {
        source.screen = screen;
        if (isShown) setScreen(() => screen);
      },
      (reason: unknown) => isShown && setFailure({ reason }),
    );
    return () => {
      isShown = false;
    };
  }, [Screen, source]);
  if (failure) return <ScreenFailure reason={failure.reason} />;
  return Screen ? <Screen {...screenProps} /> : <Delayed>{waiting}</Delayed>;
}

/** Keeps what fails while drawing from taking the rest of the page with it. */
export class ScreenBoundary extends Component<{ children: ReactNode }, { failure?: { reason: unknown } }> {
  override state: { failure?: { reason: unknown } } = {};

  static getDerivedStateFromError(reason: unknown) {
    return { failure: { reason } };
  }

  override render() {
    const { failure } = this.state;
    return failure ? <ScreenFailure reason={failure.reason} /> : this.props.children;
  }
}

function ScreenFailure({ reason }: { reason: unknown }) {
  return (
    <div role="alert" className="flex min-h-0 flex-1 flex-col items-start gap-3 p-6">
      <p className="text-title">Plenara failed to start.</p>
      <p className="max-w-full font-mono text-label whitespace-pre-wrap text-blocked wrap-anywhere">
        {errorSentence(reason)}
      </p>
      <p className="text-muted">Reload after the fix is deployed.</p>
      <Button type="button" size="sm" onClick={() => location.reload()}>
        Reload
      </Button>
    </div>
  );
}

/** For the layouts that fill the window with one screen. */
export function Waiting({ text }: { text?: string }) {
  return (
    <div className="flex min-h-0 flex-1 items-center justify-center gap-2 p-6 text-muted">
      <Spinner />
      {text}
    </div>
  );
}

function Delayed({ children }: { children: ReactNode }) {
  const [isDue, setDue] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), WAITING_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  return isDue && children;
}
