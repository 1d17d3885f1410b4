/*
 * Lets the user write a prompt or derive one from blog text. Blog text, pasted or read from a
 * file, is kept in the unsent-text store under one key, so it lives outside this component.
 * Deriving sends that text to the server and hands the answer to the rewriting hook, which writes
 * it into the same draft that the prompt field edits. A failed upload and a failed derivation
 * share one message, which the next attempt clears.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { Icon } from "../../kit/icon.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { longCall, server } from "../../kit/rpc.js";
import { useRewriting } from "../../shell/rewriting.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import type { ArgumentProps } from "./cartridge-form.js";
import { inputLabel, readBlog } from "./studio-form.js";
import { PICTURE_PROMPT } from "./studio-work.js";

const BLOG = "studio: blog";
const BLOG_FILES = ".txt,.md,.markdown,.docx,text/plain,text/markdown";

/** The prompt for an image. The user types it, or has it written from the blog post that the image is for. */
export function PromptInput({ input, value, draft }: ArgumentProps) {
  const { name, placeholder } = input;
  const blog = useUnsentText(BLOG);
  const [failure, setFailure] = useState("");
  // The key is shared with studio-work.ts, where opening a request can store the previous prompt
  // for "Undo" and choosing a cartridge forgets it. The computed key writes the result to
  // whichever input this component was given.
  const rewriting = useRewriting(PICTURE_PROMPT, value, (prompt) => draft.change({ [name]: prompt }));
  const derive = () => {
    setFailure("");
    void rewriting.ask(
      async () => (await server.studio.derivePrompt.mutate({ blog }, longCall)).prompt,
      (error) => setFailure(errorSentence(error)),
    );
  };
  const read = async (file: File | undefined) => {
    setFailure("");
    // Without a file the blog text stays as it was. It also survives a failed read, because the
    // text is replaced only after readBlog has succeeded.
    if (!file) return;
    try {
      keepUnsentText(BLOG, await readBlog(file));
    } catch (error) {
      setFailure(errorSentence(error));
    }
  };
  return (
    <>
      <fieldset className="flex min-w-0 flex-col gap-2 rounded-card border border-hairline px-3 pt-1 pb-3">
        <legend className="px-1 text-label font-medium text-muted">Build the prompt from a blog</legend>
        <Textarea
          rows={3}
          aria-label="Blog text"
          value={blog}
          placeholder="Paste blog text, or upload a file below…"
          onChange={({ target }) => keepUnsentText(BLOG, target.value)}
        />
        <div className="flex flex-wrap items-center gap-2">
          <FileChoice
            label="Upload blog (.txt, .md, .docx)"
            accept={BLOG_FILES}
            onFiles={([file]) => void read(file)}
          />
          <Button type="button" size="sm" disabled={!blog.trim() || rewriting.isUnderWay} onClick={derive}>
            {rewriting.isUnderWay ? <Spinner /> : <Icon name="sparkles" />}
            Build prompt from blog
          </Button>
          {rewriting.undo && (
            <Button type="button" size="sm" variant="ghost" onClick={rewriting.undo}>
              Undo
            </Button>
          )}
        </div>
        <Failure>{failure}</Failure>
      </fieldset>
      <Field label={inputLabel(name)}>
        <Textarea
          rows={3}
          value={value}
          placeholder={placeholder}
          onChange={({ target }) => draft.change({ [name]: target.value })}
        />
      </Field>
    </>
  );
}
