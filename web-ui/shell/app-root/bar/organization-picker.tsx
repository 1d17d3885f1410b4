import { cloudRead, rpc } from "../../../kit/rpc.js";
import { Select } from "../../../kit/select.js";
import { useAction } from "../../../kit/use-action.js";

const FRESH_MS = 60_000;

/**
 * Lets the user select the organization whose connections Plenara's features use. Hidden if there are no organizations
 * to choose from.
 */
export function OrganizationPicker() {
  const cache = rpc.useUtils();
  const { data } = rpc.organizations.list.useQuery(undefined, { ...cloudRead, staleTime: FRESH_MS });
  const choose = useAction(rpc.organizations.use, {
    // Load everything again, because all data on the page belongs to the previous organization.
    onDone: () => cache.invalidate(),
    failureKey: "organization",
  });
  if (!data?.available || data.organizations.length === 0) return null;
  return (
    <div className="flex min-w-14 items-center gap-2 pr-2 text-label text-muted max-[37.5rem]:pr-0">
      <span className="shrink-0 max-[75rem]:hidden">Organization</span>
      <span title="Organization" className="w-40 min-w-0">
        <Select
          aria-label="Organization the department features use"
          value={data.active ?? ""}
          disabled={choose.isBusy}
          className="h-7! text-label!"
          onChange={({ target }) => choose.run({ organization: target.value || null })}
        >
          <option value="">Main connection</option>
          {data.organizations.map(({ uuid, name }) => (
            <option key={uuid} value={uuid}>
              {name || uuid}
            </option>
          ))}
        </Select>
      </span>
    </div>
  );
}
