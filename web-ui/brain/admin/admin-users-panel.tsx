/*
 * Lists the members and lets an admin add, edit, re-issue and revoke them. Each change runs
 * through `attempt`, which marks the work as under way, shows the result and refreshes the list
 * before it ends. Creating a user and re-issuing a token also put the new token into the
 * `newToken` store, from which a notice above the table shows it until it is dismissed or
 * replaced. The form gets its user from the newest list, so a refresh reaches it while it is open.
 */
import { useState } from "react";
import type { AdminUser } from "../../../common/records/usage.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { DataTable } from "../../kit/data-table.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { BeginButton } from "../../kit/screen-header.js";
import { showToast } from "../../kit/toast-store.js";
import { formatDateOrNever } from "../../shell/card-texts.js";
import { useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { type AdminUserFields, AdminUserForm } from "./admin-user-form.js";
import { newToken } from "./new-token.js";
import { TabHead } from "./tab-head.js";

/**
 * Names the kind of work, not the user concerned. While one token is being re-issued, the Re-issue
 * buttons of all rows are therefore disabled, but the Revoke buttons are not.
 */
type Work = "save" | "reissue" | "remove";

/** The members of the organization's cloud, with their rights. */
export function AdminUsersPanel() {
  const query = rpc.adminUsers.list.useQuery(undefined, cloudRead);
  // Null means that the form is closed, `{ user: null }` that it adds a user, and `{ user }` that
  // it edits this one.
  const [form, setForm] = useState<{ user: AdminUser | null } | null>(null);
  // Falls back to the user with whom the form was opened if the list has no such row, so that an
  // open edit doesn't turn into adding a user. For a new user nothing matches and the result is
  // null.
  const current = (user: AdminUser | null) =>
    query.data?.find(({ tokenHash }) => tokenHash === user?.tokenHash) ?? user;
  const [underWay, setUnderWay] = useState<Work | null>(null);

  /**
   * Makes a change and shows whether it succeeded. Throws if it didn't. Don't use React Query's mutations for the
   * change, because their cache would keep the response, and with it the user's new token.
   */
  const attempt = async (work: Work, failure: string, change: () => Promise<string>) => {
    setUnderWay(work);
    try {
      showToast(await change(), "success");
    } catch (error) {
      showToast(errorSentence(error, failure), "error");
      // Thrown again so that the form learns of the failure, stays open and keeps the draft.
      throw error;
    } finally {
      // Runs after a failure too, because the change may have reached the server even if its
      // answer didn't. Keep the `await`: the buttons stay disabled until the list is refreshed,
      // and `update` reads the list from the cache straight afterwards.
      await pageCache.adminUsers.list.invalidate();
      setUnderWay(null);
    }
  };
  // For changes started by a button in the table, where nothing waits for the result. Without the
  // catch, a failure that the toast has already shown would also become an unhandled rejection.
  const run = (...work: Parameters<typeof attempt>) => attempt(...work).catch(() => {});
  // Gets only the fields that were changed in the form, so `role` is undefined if the admin left
  // it at "Member". An empty email is sent as undefined, meaning none.
  const create = ({ name = "", email, role }: Partial<AdminUserFields>) =>
    attempt("save", "Failed to create the user.", async () => {
      const input = { name, email: email || undefined, role };
      const created = await server.adminUsers.create.mutate(input, longCall);
      // Stored outside the component, so the token outlasts the form, which closes after the save.
      newToken.change({ shown: created });
      return `User "${created?.name ?? name}" created.`;
    });
  const update = async (
    { tokenHash, name }: AdminUser,
    changes: Partial<AdminUserFields>,
    began: Partial<AdminUserFields>,
  ) => {
    await attempt("save", "Failed to update the user.", async () => {
      // Here an empty email is sent as it is, unlike in `create`, because it asks to remove the
      // address, while an absent one means no change. `began` goes along with the values from
      // before the edit.
      await server.adminUsers.update.mutate({ tokenHash, ...changes, began }, longCall);
      return "User updated.";
    });
    // Reads the cache instead of `query.data`, which in this closure still is the list from before
    // the change. If the admin cleared the address but the refreshed row still has one, the
    // success message alone would mislead, so a warning names the address that was kept. After a
    // failed update this isn't reached, because `attempt` throws.
    const stored = pageCache.adminUsers.list.getData()?.find((user) => user.tokenHash === tokenHash);
    if (changes.email === "" && stored?.email)
      showToast(`The team cloud has kept ${name}'s address, ${stored.email}.`, "warn");
  };
  const reissue = async ({ name, tokenHash }: AdminUser) => {
    const question = `Re-issue a new token for "${name}"? The old token stops working immediately.`;
    if (!(await confirmDialog(question, { title: "Re-issue token", confirmLabel: "Re-issue", danger: true })))
      return;
    await run("reissue", "Failed to re-issue the token.", async () => {
      const answer = await server.adminUsers.reissue.mutate({ tokenHash }, longCall);
      // The name comes from the table row, as only the token is taken from the answer. An empty
      // answer is stored as it is, and then no notice appears.
      newToken.change({ shown: answer && { name, token: answer.token } });
      return `Token re-issued for ${name}.`;
    });
  };
  const remove = async ({ name, tokenHash }: AdminUser) => {
    const question = `Revoke access for "${name}"? This cannot be undone.`;
    if (!(await confirmDialog(question, { title: "Revoke access", confirmLabel: "Revoke", danger: true })))
      return;
    // Reached only after the admin has confirmed. A failure ends in a toast, and the list is
    // refreshed either way.
    await run("remove", "Failed to revoke the user.", async () => {
      await server.adminUsers.remove.mutate({ tokenHash }, longCall);
      return "User revoked.";
    });
  };
  return (
    <>
      <TabHead title="Users">
        <BeginButton onClick={() => setForm({ user: null })}>Add user</BeginButton>
      </TabHead>
      <NewToken />
      <ReadState query={query} waiting="Loading users...">
        {(users) => (
          <DataTable
            label="Users"
            rows={users}
            keyOf={({ tokenHash }) => tokenHash}
            empty="No users yet. Add one to get started."
            columns={[
              { key: "name", label: "Name", cell: ({ name }) => name },
              { key: "email", label: "Email", cell: ({ email }) => email || "–" },
              { key: "role", label: "Role", cell: ({ role }) => <RoleBadge role={role} /> },
              {
                key: "last",
                label: "Last active",
                className: "whitespace-nowrap",
                cell: ({ lastSeenAt }) => formatDateOrNever(lastSeenAt),
              },
              {
                key: "created",
                label: "Created",
                className: "whitespace-nowrap",
                cell: ({ createdAt }) => formatDateOrNever(createdAt),
              },
              {
                key: "actions",
                label: "Actions",
                cell: (user) => (
                  <span className="flex gap-1">
                    <Button type="button" variant="ghost" size="sm" onClick={() => setForm({ user })}>
                      Edit
                    </Button>
                    <Button
                      type="button"
                      variant="ghost"
                      size="sm"
                      disabled={underWay === "reissue"}
                      onClick={() => void reissue(user)}
                    >
                      Re-issue
                    </Button>
                    <Button
                      type="button"
                      variant="ghost"
                      size="sm"
                      disabled={underWay === "remove"}
                      onClick={() => void remove(user)}
                      className="text-blocked!"
                    >
                      Revoke
                    </Button>
                  </span>
                ),
              },
            ]}
          />
        )}
      </ReadState>
      {form && (
        <AdminUserForm
          user={current(form.user)}
          isPending={underWay === "save"}
          onSave={(changes, began) => (form.user ? update(form.user, changes, began) : create(changes))}
          onClose={() => setForm(null)}
        />
      )}
    </>
  );
}

function RoleBadge({ role }: Pick<AdminUser, "role">) {
  // Any role other than "admin" is shown as a member.
  return role === "admin" ? <Badge tone="accent">Admin</Badge> : <Badge>Member</Badge>;
}

/**
 * Shows the one token that the store holds. A newer token replaces an earlier one even if that
 * wasn't dismissed, and Dismiss clears it from the store, after which this panel can't show it
 * again.
 */
function NewToken() {
  const shown = useKeptState(newToken, (state) => state.shown);
  if (!shown) return null;
  return (
    <ScopeNotice tone="warn" role="status" title={`New token for ${shown.name}`}>
      <code className="rounded-control bg-bg px-3 py-2 font-mono text-label select-all wrap-anywhere">
        {shown.token}
      </code>
      <div className="flex flex-wrap items-center gap-3 pt-1">
        <span className="mr-auto">Save this now. It cannot be retrieved later.</span>
        <CopyButton text={shown.token} label="Copy token" size="sm" />
        <Button type="button" size="sm" onClick={() => newToken.change({ shown: null })}>
          Dismiss
        </Button>
      </div>
    </ScopeNotice>
  );
}
