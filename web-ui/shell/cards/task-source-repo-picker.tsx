import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { Select } from "../../kit/select.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";

/** A longer list gets a search field. */
const MAX_PLAIN_REPOS = 5;

const labels = { github: "GitHub repo", gitlab: "GitLab project" };

export interface TaskSourceRepoPickerProps {
  slug: string;
  provider: keyof typeof labels;
  /** Null if the project uses the repository that its folder was cloned from. */
  current: string | null | undefined;
  onSet: (repo: string | null) => void;
  label?: string;
}

/** Selects the repository whose issues the project uses. */
export function TaskSourceRepoPicker(props: TaskSourceRepoPickerProps) {
  const { slug, provider, current, onSet, label = labels[provider] } = props;
  const listing = rpc.integrations.listRepos.useQuery({ provider }, { retry: false, trpc: longCall });
  const remote = rpc.integrations.detectRemote.useQuery({ slug }, { retry: false }).data;
  const detected = remote?.provider === provider ? remote.repo : null;
  const note = detected && !current ? `Using git remote: ${detected}` : undefined;
  const hint = listing.error
    ? errorSentence(listing.error)
    : listing.data?.available === false && listing.data.hint;
  if (hint)
    return (
      <p className="text-muted wrap-anywhere">
        <TextWithSettingsPaths>{hint}</TextWithSettingsPaths>
      </p>
    );

  const listed = listing.data?.repos.map(({ fullName }) => fullName) ?? [];
  const repos = current && !listed.includes(current) ? [current, ...listed] : listed;
  return (
    <Field label={label} hint={note}>
      {listed.length > MAX_PLAIN_REPOS ? (
        <SearchableSelect
          value={current ?? null}
          options={repos.map((repo) => ({ value: repo, label: repo }))}
          placeholder="Search repos…"
          searchPlaceholder="Search repos…"
          emptyLabel="No repos"
          onChange={onSet}
        />
      ) : (
        <Select
          value={current ?? ""}
          disabled={listing.isPending}
          onChange={(event) => onSet(event.target.value || null)}
        >
          <option value="">{detected ? `Auto-detect (${detected})` : "Auto-detect"}</option>
          {repos.map((repo) => (
            <option key={repo} value={repo}>
              {repo}
            </option>
          ))}
        </Select>
      )}
    </Field>
  );
}
