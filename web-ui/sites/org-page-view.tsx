import { type ReactNode, useState } from "react";
import { Spinner } from "../kit/loading.js";
import { emptyListText } from "../kit/read-failure.js";
import { cloudRead, rpc } from "../kit/rpc.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";
import { orgPageUrl } from "../shell/app-modes.js";
import { useWhoami } from "../shell/cloud-user.js";
import { useResolvedThemeId } from "../theme/appearance-store.js";
import { paletteById } from "../theme/palettes.js";

const FRESH_MS = 60_000;
/**
 * Options for reading the note that signs the user in to the page. It works only once, so each visit requests a new
 * one.
 */
const USED_ONCE = {
  ...cloudRead,
  staleTime: Number.POSITIVE_INFINITY,
  gcTime: 0,
  refetchOnWindowFocus: false,
};

const NO_SIGN_IN =
  "Your sign-in for this organization's pages is not available. Check Settings → Connections → Voxbury.";

export interface OrgPageViewProps {
  pageId: string;
  label: string;
}

/** Shows a page from the organization's own server. */
export function OrgPageView({ pageId, label }: OrgPageViewProps) {
  const pages = rpc.capabilities.pagesBase.useQuery(undefined, { staleTime: FRESH_MS });
  const note = rpc.project.cloudPageNote.useQuery(undefined, USED_ONCE);
  const user = useWhoami();
  const theme = useResolvedThemeId();
  // Keep the look that the page was opened with. It is part of the page's address, so a change would reload the page
  // and lose what the user has typed.
  const [isLight] = useState(() => paletteById(theme).mode === "light");
  if (pages.isPending || note.isPending || user.isPending) return <Waiting>Loading…</Waiting>;
  if (!pages.data?.base) return <Message>This organization's pages are not set up on this computer.</Message>;
  if (!note.data?.note) {
    return (
      <Message>
        <TextWithSettingsPaths>{emptyListText(note, NO_SIGN_IN)}</TextWithSettingsPaths>
      </Message>
    );
  }
  const { name }: { name?: unknown } = Object(user.data?.mainDepartment);
  const department = typeof name === "string" ? name : null;
  const address = orgPageUrl(pages.data.base, pageId, department, note.data.note, isLight);
  return <Page key={address} address={address} label={label} />;
}

function Page({ address, label }: { address: string; label: string }) {
  const [isLoaded, setLoaded] = useState(false);
  return (
    <div className="relative flex min-h-0 flex-1">
      {!isLoaded && (
        <div className="absolute inset-0 flex">
          <Waiting>{`Building ${label}…`}</Waiting>
        </div>
      )}
      <iframe
        title={label}
        src={address}
        // The page isn't part of Plenara, so it gets only the rights that it needs.
        sandbox="allow-scripts allow-forms"
        referrerPolicy="no-referrer"
        onLoad={() => setLoaded(true)}
        className={isLoaded ? "size-full" : "invisible size-full"}
      />
    </div>
  );
}

function Waiting({ children }: { children: string }) {
  return (
    <div role="status" className="flex flex-1 items-center justify-center gap-2 p-6 text-muted">
      <Spinner />
      {children}
    </div>
  );
}

function Message({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-1 items-center justify-center p-6">
      <p className="max-w-prose text-center text-muted">{children}</p>
    </div>
  );
}
