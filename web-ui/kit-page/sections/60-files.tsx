import { Button } from "../../kit/button.js";
import { downloadTextFile } from "../../kit/download.js";
import { FilePreview } from "../../kit/file-preview.js";
import { MarkdownBlock } from "../../kit/markdown-block.js";

export const title = "Texts and files";

const markdown = `# A title of its own

Text in the reading size with **weight**, *emphasis*, ~~a mistake~~ and \`code\`. A [link into the web](https://example.org/docs), [a mail](mailto:ada@example.org), [a place in this text](#below) and [something else](javascript:alert(1)).

## A list

1. First
2. Second, with parts
   - one
   - another

- [x] done
- [ ] still to do

> Somebody said this.

| Project | Cards | Notes |
|---|---|---|
| shop | 12 | a column with a longer text that has to stand somewhere |
| api | 3 | – |

\`\`\`ts
const answer = await ask("a line of code that is longer than the column that it stands in, so that it scrolls");
\`\`\`

<b onclick="alert(1)">Raw HTML</b> stays text. ![A picture of this server](/api/secret.png) ![A chart](https://pictures.example/chart.png?read=words)
`;

const html =
  "<!doctype html><h1>Hello</h1><img src='https://pictures.example/page.png'><link rel='preconnect' href='https://pictures.example'><script>document.body.textContent = 'a script ran'</script>";
const svg =
  '<svg xmlns="http://www.w3.org/2000/svg" width="120" height="40"><rect width="120" height="40" fill="teal"/></svg>';

export default function Files() {
  return (
    <div className="grid items-start gap-10 lg:grid-cols-2">
      <MarkdownBlock text={markdown} />
      <div className="flex flex-col gap-5">
        <FilePreview file={{ contentType: "text/plain", base64: btoa("Plain text,\n  as it is.") }} />
        <div className="h-40 overflow-hidden">
          <FilePreview file={{ contentType: "text/html", base64: btoa(html) }} />
        </div>
        <FilePreview file={{ contentType: "image/svg+xml", base64: btoa(svg) }} />
        <Button
          size="sm"
          className="self-start"
          onClick={() => downloadTextFile(markdown, "text/markdown", "text.md")}
        >
          Save the text
        </Button>
      </div>
    </div>
  );
}
