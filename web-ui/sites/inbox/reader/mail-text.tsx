import { useMemo } from "react";
import type { MailBody } from "../../../../common/mail/inbox.js";
import { Button } from "../../../kit/button.js";
import { cidResolver } from "./inline-images.js";
import { buildMailDocument, type CleanMail, cleanMail } from "./mail-document.js";
import { MailFrame } from "./mail-frame.js";

/** Whether the pictures of a thread may be loaded from their senders' servers. */
export interface ImageConsent {
  areAllowed: boolean;
  onAllow: () => void;
}

/** A message as the server returned it. */
export interface MailContent extends Pick<MailBody, "html" | "inlineImages"> {
  messageId: string;
}

interface MailTextProps {
  content: MailContent;
  /** Shown if the mail has no HTML, or if its HTML can't be shown. */
  text: string;
  title: string;
  images: ImageConsent;
}

export function MailText({ content, text, title, images }: MailTextProps) {
  const { areAllowed, onAllow } = images;
  const mail = cleanContent(content);
  const source = useMemo(
    () =>
      mail && buildMailDocument(mail, { allowRemoteImages: areAllowed, inlineImageOrigin: location.origin }),
    [mail, areAllowed],
  );
  if (!mail || !source) return <p className="whitespace-pre-wrap wrap-anywhere">{text}</p>;
  return (
    <>
      {mail.hasRemoteImages && !areAllowed && (
        <p className="flex flex-wrap items-center gap-x-3 gap-y-1 rounded-control bg-surface-2 px-3 py-1.5 text-label text-muted">
          Images are blocked. Loading them tells the sender you opened this.
          <Button type="button" size="sm" onClick={onAllow}>
            Show images
          </Button>
        </p>
      )}
      <MailFrame source={source} title={title || "Message"} />
    </>
  );
}

/** The cleaned mails. Each is cleaned only once, even if it is closed and opened again. */
const cleaned = new WeakMap<MailContent, CleanMail | null>();

function cleanContent(content: MailContent): CleanMail | null {
  const { html, messageId, inlineImages } = content;
  if (!html) return null;
  let mail = cleaned.get(content);
  if (mail === undefined) {
    mail = cleanMail(html, cidResolver(messageId, inlineImages));
    cleaned.set(content, mail);
  }
  return mail;
}
