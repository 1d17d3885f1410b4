/*
 * Renders a wrapping row of links, one for each attachment, with the file's name and formatted
 * size. Every link leads to the same Gmail address, because only `threadId` goes into it, not the
 * file.
 */
import { formatFileSize } from "../../../../common/format-file-size.js";
import { gmailThreadUrl } from "../../../../common/mail/gmail-pages.js";
import type { MailAttachment } from "../../../../common/mail/inbox.js";
import { ExternalLink } from "../../../kit/external-link.js";
import { Icon } from "../../../kit/icon.js";

interface AttachedFilesProps {
  threadId: string;
  files: readonly MailAttachment[];
}

/** Lists a mail's attachments. They open in Gmail. */
export function AttachedFiles({ threadId, files }: AttachedFilesProps) {
  // Both callers put this in a column with gaps, so an empty list would leave a blank space, and
  // assistive software would still find a list called "Attachments".
  if (files.length === 0) return null;
  return (
    <ul aria-label="Attachments" className="flex flex-wrap gap-x-3 gap-y-1 text-label">
      {files.map(({ filename, size }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two files can have the same name.
        <li key={index}>
          <ExternalLink
            href={gmailThreadUrl(threadId)}
            title={`${filename} — open in Gmail`}
            className="inline-flex items-center gap-1.5 text-accent wrap-anywhere hover:underline"
          >
            <Icon name="paperclip" />
            {filename}
            <span className="digits text-faint">{formatFileSize(size)}</span>
          </ExternalLink>
        </li>
      ))}
    </ul>
  );
}
