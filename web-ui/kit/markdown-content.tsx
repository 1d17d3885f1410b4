import Markdown, { type Components } from "react-markdown";
import remarkGfm from "remark-gfm";
import { markdownBreaks } from "../../common/html/markdown-breaks.js";
import { ExternalLink } from "./external-link.js";
import { RemotePicture } from "./remote-picture.js";

const LINK_CLASSES = "text-accent underline underline-offset-2 hover:no-underline";

/**
 * Only draws links to the web, to a mail address or to another part of the text. All other links become plain text,
 * because strangers may have written them.
 */
const components: Components = {
  a({ href = "", children }) {
    if (/^(https?|mailto):/i.test(href)) {
      return (
        <ExternalLink href={href} title={href} className={LINK_CLASSES}>
          {children}
        </ExternalLink>
      );
    }
    return href.startsWith("#") ? (
      <a href={href} className={LINK_CLASSES}>
        {children}
      </a>
    ) : (
      <span>{children}</span>
    );
  },
  // Only loads pictures from the web, because any other address would be a request to our own server.
  img: ({ src, alt = "" }) =>
    typeof src === "string" && /^https?:/i.test(src) ? (
      <RemotePicture src={src} alt={alt} />
    ) : (
      <span>{alt}</span>
    ),
};

const PLUGINS = [remarkGfm, markdownBreaks];

const BLOCK_CLASSES = [
  "flex flex-col gap-3 [&_*]:[unicode-bidi:plaintext] [&>*:first-child]:mt-0 [&_li>p+p]:mt-2 [&_blockquote>*+*]:mt-2",
  "[&_h1]:mt-2 [&_h1]:text-display [&_h2]:mt-2 [&_h2]:text-title [&_h3]:font-semibold [&_h4]:font-semibold",
  "[&_ul]:list-disc [&_ul]:pl-5 [&_ol]:list-decimal [&_ol]:pl-6 [&_li]:my-1 [&_li]:marker:text-faint",
  "[&_.contains-task-list]:list-none [&_.contains-task-list]:pl-0 [&_li>input]:mr-2 [&_li>input]:accent-accent",
  "[&_strong]:font-semibold [&_em]:italic [&_del]:line-through [&_hr]:border-hairline-strong",
  "[&_blockquote]:border-l-2 [&_blockquote]:border-hairline-strong [&_blockquote]:pl-4 [&_blockquote]:text-muted",
  "[&_code]:rounded-control [&_code]:bg-surface-2 [&_code]:px-1 [&_code]:font-mono [&_code]:text-body",
  "[&_pre]:overflow-x-auto [&_pre]:rounded-control [&_pre]:bg-surface-2 [&_pre]:p-3 [&_pre]:wrap-normal",
  "[&_pre_code]:bg-transparent [&_pre_code]:p-0",
  "[&_table]:block [&_table]:overflow-x-auto [&_table]:text-body [&_th]:text-left [&_th]:font-semibold",
  "[&_td]:border [&_td]:border-hairline [&_td]:px-3 [&_td]:py-1.5 [&_td]:align-top [&_td]:wrap-normal",
  "[&_th]:wrap-normal [&_th]:border [&_th]:border-hairline [&_th]:bg-surface-2 [&_th]:px-3 [&_th]:py-1.5",
  "[&_img]:max-w-full [&_img]:rounded-control",
].join(" ");

/** Raw HTML in the text is shown as plain text, except for `<br>`. */
export function MarkdownContent({ text }: { text: string }) {
  return (
    <div className={BLOCK_CLASSES}>
      <Markdown components={components} remarkPlugins={PLUGINS} urlTransform={(url) => url}>
        {text}
      </Markdown>
    </div>
  );
}
