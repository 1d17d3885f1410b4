/*
 * Gathers what a redirect map is made from: the project, the site address, the files and the
 * pasted text. The values come in with `map` and edits go out through the functions of
 * redirect-map.ts, so the components here keep no copy that could differ from it. Typed fields use
 * `typeInMap`, while files are set with `changeMap`. If a project is chosen but nothing has been
 * added, its stored map is offered, and accepting that fills in the map and starts reading it at
 * once.
 */
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { Input, Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { emptyListText } from "../../kit/read-failure.js";
import { largeAnswer, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { useAction } from "../../kit/use-action.js";
import { dayTimeText } from "../../shell/dates.js";
import { pageCache } from "../../shell/page-cache.js";
import { readTextFiles } from "../read-text-files.js";
import {
  addFiles,
  changeMap,
  chooseProject,
  type RedirectMap,
  readMap,
  typeInMap,
  useIsReading,
} from "./redirect-map.js";

const PASTED_EXAMPLE = "id,source,matching,destination,type,...\nor\nRedirect 301 /old /new";

/** Where the user adds a site's redirects. */
export function MapForm({ map }: { map: RedirectMap }) {
  // The list of files below uses the name as its key and also removes by name, so a name must
  // occur only once in `files`.
  const { projectId, siteUrl, files, pasted } = map;
  const isReading = useIsReading();
  const choose = async (chosen: File[]) => {
    // The map changes once, after all chosen files have been read, and not file by file.
    const read = await readTextFiles(chosen);
    changeMap({ files: addFiles(files, read) });
  };
  // The stored map is offered only while there are no files and the pasted text is blank, because
  // accepting it replaces `files`. Pasted spaces or empty lines don't count as text.
  return (
    <div className="flex flex-col gap-4">
      <p className="max-w-[80ch] text-muted">
        Add every redirect file the site has — an .htaccess, a Rank Math or WP Engine export, a Cloudflare
        bulk list. A map is routinely spread across several, and a chain that crosses two files is invisible
        if they are read one at a time.
      </p>
      <ProjectField projectId={projectId} />
      {projectId !== null && files.length === 0 && !pasted.trim() && (
        <StoredMapBox slug={projectId} typedSite={siteUrl} />
      )}
      <SiteField siteUrl={siteUrl} />
      <Field label="Redirect files">
        <div className="flex flex-col gap-2">
          <div>
            <FileChoice
              label="Choose files"
              accept=".csv,.txt,.htaccess,text/*"
              multiple
              onFiles={(chosen) => void choose(chosen)}
            />
          </div>
          {files.map(({ name }) => (
            <p key={name} className="flex items-center gap-2">
              <span className="min-w-0 truncate">{name}</span>
              <Button
                type="button"
                size="sm"
                variant="ghost"
                aria-label={`remove ${name}`}
                onClick={() => changeMap({ files: files.filter((file) => file.name !== name) })}
              >
                remove
              </Button>
            </p>
          ))}
        </div>
      </Field>
      <Field label="Or paste one">
        <Textarea
          rows={12}
          className="font-mono"
          spellCheck={false}
          placeholder={PASTED_EXAMPLE}
          value={pasted}
          onChange={({ target }) => typeInMap({ pasted: target.value })}
        />
      </Field>
      {isReading && (
        <p role="status" className="flex items-center gap-2">
          <Spinner /> Reading…
        </p>
      )}
    </div>
  );
}

/**
 * Also shown above the conflicts when no project is chosen yet. It calls `chooseProject` itself,
 * so both places change the same map.
 */
export function ProjectField({ projectId }: Pick<RedirectMap, "projectId">) {
  // Without retries a failure shows at once. `emptyListText` gets the whole query and not just its
  // data, since an empty list alone doesn't tell a failed read from a missing project.
  const projects = rpc.project.list.useQuery(undefined, { retry: false });
  return (
    <Field label="Client project">
      <SearchableSelect
        value={projectId}
        loading={projects.isPending}
        placeholder="Which project are these redirects for?"
        emptyLabel={emptyListText(projects, "No matching project")}
        options={(projects.data ?? []).map(({ id, name }) => ({ value: id, label: name || id }))}
        onChange={chooseProject}
      />
    </Field>
  );
}

/**
 * Stores the address exactly as typed, with any spaces around it. Code that needs it without them
 * has to trim it, as the dead URL form does.
 */
export function SiteField({ siteUrl, hint }: { siteUrl: string; hint?: string | undefined }) {
  return (
    <Field label="Site URL" hint={hint}>
      <Input
        placeholder="https://shop.example"
        value={siteUrl}
        onChange={({ target }) => typeInMap({ siteUrl: target.value })}
      />
    </Field>
  );
}

/**
 * Offers the map that was last stored for a project. `slug` is the project's id, and `typedSite`
 * is the fallback for a stored map without a site address.
 */
function StoredMapBox({ slug, typedSite }: { slug: string; typedSite: string }) {
  const stored = rpc.seo.storedMap.useQuery({ slug }, { retry: false, trpc: largeAnswer }).data;
  const isReading = useIsReading();
  // Invalidating the query makes it ask the server again, and the box disappears when the answer
  // no longer contains a map.
  const forget = useAction(rpc.seo.forgetMap, {
    onDone: () => void pageCache.seo.storedMap.invalidate(),
  });
  // Covers three cases alike: the answer is still on its way, the read failed, or nothing is
  // stored. The box is only an offer, so none of them needs a message.
  if (!stored) return null;
  const { files, siteUrl, savedAt, rules } = stored;
  const take = () => {
    changeMap({ files });
    // An empty stored address must not overwrite what the user has typed.
    if (siteUrl) typeInMap({ siteUrl });
    void readMap(files, siteUrl || typedSite);
  };
  return (
    <div className="flex flex-col gap-2 rounded-card border border-accent/40 bg-accent-soft p-4">
      <p className="font-semibold wrap-anywhere">
        Pick up where you left off — {rules} rules from {files.map(({ name }) => name).join(", ")}
      </p>
      <p className="text-muted">
        Read {dayTimeText(savedAt)}. Your decisions for this project are kept separately and are already
        applied.
      </p>
      <div className="flex gap-2">
        <Button type="button" size="sm" variant="primary" disabled={isReading} onClick={take}>
          {isReading ? "Reading…" : "Use it"}
        </Button>
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={forget.isBusy}
          onClick={() => forget.run({ slug })}
        >
          Forget it
        </Button>
      </div>
    </div>
  );
}
