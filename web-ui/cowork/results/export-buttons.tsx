import { useState } from "react";
import { withPeriod } from "../../../common/with-period.js";
import { Button } from "../../kit/button.js";
import { downloadBase64File } from "../../kit/download.js";
import { openExternalLink } from "../../kit/external-link.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { readCoworkItems, useCoworkItem } from "../../shell/cowork/cowork-items.js";
import { exportsOf } from "./item-result.js";

interface Draft {
  title: string;
  body: string;
}

export interface GoogleDocExport {
  isExporting: boolean;
  url: string | undefined;
  /** Explains why the last export from here created no document. Undefined if there is no such failure. */
  failure: string | undefined;
  start: () => void;
}

/**
 * Returns the state of an item's export to Google Docs, and the function that starts it. An export takes half a minute,
 * and every window with this item shows that it is running.
 */
export function useGoogleDocExport(itemId: string, draft?: Draft): GoogleDocExport {
  const item = useCoworkItem(itemId);
  const [hasStarted, setStarted] = useState(false);
  const begin = useAction(rpc.coworker.exportGoogleDoc, {
    trpc: longCall,
    failureText: "Couldn't export to Google Drive",
  });
  const isExporting = begin.isBusy || item?.links?.exportingGdoc === true;
  const url = item && exportsOf(item).find(({ kind }) => kind === "gdoc")?.ref;
  return {
    isExporting,
    url,
    failure: hasStarted && !isExporting && !url ? noGoogleDoc(item?.links?.noGdocReason) : undefined,
    start: () => {
      setStarted(false);
      begin.run({ id: itemId, ...(draft && { draft }) }, () => {
        // Loads the items first, because the old list doesn't know yet that the export is running.
        void readCoworkItems().finally(() => setStarted(true));
      });
    },
  };
}

function noGoogleDoc(reason: unknown): string {
  const why = typeof reason === "string" ? reason : "Google Drive is not connected, or did not accept it.";
  return `No Google Doc was created: ${withPeriod(why)} Use Download .docx to save the document.`;
}

export function GoogleDocButton({ doc }: { doc: GoogleDocExport }) {
  const { url, isExporting, start } = doc;
  if (url) {
    return (
      <Button type="button" onClick={() => void openExternalLink(url)}>
        Open Google Doc
      </Button>
    );
  }
  return (
    <Button type="button" disabled={isExporting} onClick={start}>
      {isExporting ? "Exporting..." : "Export to Google Doc"}
    </Button>
  );
}

interface WordButtonProps {
  itemId: string;
  draft: Draft;
  variant?: "primary" | "secondary";
}

export function WordButton({ itemId, draft, variant = "secondary" }: WordButtonProps) {
  const build = useAction(rpc.coworker.exportContent, {
    failureText: "Couldn't build the document",
    onDone: ({ base64, mime, filename }) => downloadBase64File(base64, mime, filename),
  });
  return (
    <Button
      type="button"
      variant={variant}
      disabled={build.isBusy || !draft.body.trim()}
      onClick={() => build.run({ id: itemId, kind: "docx", draft })}
    >
      {build.isBusy ? "Preparing..." : "Download .docx"}
    </Button>
  );
}
