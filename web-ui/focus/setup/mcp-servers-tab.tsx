/*
 * Lets the user tick MCP servers that Claude already knows and define further ones for a single
 * session. Ticked servers are stored only as names in detectedMcp, while custom ones are stored as
 * whole definitions in mcpServers. Each change sends the complete new list, built from the session
 * record of the current render. A new server is typed into texts that live outside the component,
 * and it joins the list only once customMcpServer accepts it.
 */
import { type ReactNode, useState } from "react";
import type { FocusMcpServer, FocusSession } from "../../../common/records/focus-session.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { HelpTip } from "../../kit/help-tip.js";
import { IconButton } from "../../kit/icon-button.js";
import { Input } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { toggled } from "../../kit/toggled.js";
import { SECRET } from "../../shell/kept-texts.js";
import { forgetSentText, keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";
import { changeSetup, chooseSetup } from "../session/setup-changes.js";
import { customMcpServer, mcpServerText } from "./choices.js";
import { NotFoundRows } from "./not-found-rows.js";
import { TickRow } from "./tick-row.js";
import { untilRead } from "./until-read.js";

export function McpServersTab({ session }: { session: FocusSession }) {
  return (
    <div className="flex flex-col gap-6">
      <Section
        title="Detected MCP servers"
        help="MCP servers already configured for Claude (from your config and the working directory). Claude loads them itself; checking one just names it in the post-spawn priming message so the session knows to use it."
      >
        <DetectedServers session={session} />
      </Section>
      <Section
        title="Add a custom MCP server"
        help="Define an MCP server that isn't already in your config. It's written to a per-session --mcp-config file at spawn, so it loads only for this session. Use stdio for a local command or http for a remote URL."
      >
        <CustomServers session={session} />
        <NewServer session={session} />
      </Section>
    </div>
  );
}

function Section({ title, help, children }: { title: string; help: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2">
      <h3 className="flex items-center gap-1.5 text-label font-medium text-muted">
        {title}
        <HelpTip text={help} />
      </h3>
      {children}
    </section>
  );
}

function DetectedServers({ session }: { session: FocusSession }) {
  const { id, workingProjectDir, detectedMcp } = session;
  // An empty folder is sent as undefined, so the query then names no folder. The folder is part of
  // the query's input, so choosing another one reads a new list.
  const query = rpc.focus.listMcpServers.useQuery({ dir: workingProjectDir || undefined }, untilRead);
  const failure = useReadFailure(query);
  const servers = query.data ?? [];
  // Finds ticked names that the server no longer reports: with "a" and "b" ticked and only "a"
  // detected, this is "b". It stays empty until the list has been read, because otherwise every
  // ticked server would appear as not found while loading.
  const missing = query.data
    ? detectedMcp.filter((name) => !servers.some((server) => server.name === name))
    : [];
  // Also serves as the remove action of the rows that weren't found. Their names are in
  // detectedMcp by definition, so toggling one takes it out.
  const toggle = (name: string) => chooseSetup(id, { detectedMcp: toggled(detectedMcp, name) });
  return (
    <>
      <Failure>{failure}</Failure>
      {!query.data && !failure && <Spinner />}
      {query.data && servers.length === 0 && (
        <p className="text-muted">None detected. Add a custom one below.</p>
      )}
      {servers.length + missing.length > 0 && (
        <div className="max-h-[40vh] overflow-y-auto rounded-card border border-hairline p-1">
          <NotFoundRows names={missing} onRemove={toggle} />
          {servers.map(({ name, source }) => (
            <TickRow key={name} isTicked={detectedMcp.includes(name)} onToggle={() => toggle(name)}>
              <span title={name} className="min-w-0 truncate">
                {name}
              </span>
              <span className="ml-auto shrink-0 text-label text-faint">{source}</span>
            </TickRow>
          ))}
        </div>
      )}
    </>
  );
}

function CustomServers({ session: { id, mcpServers } }: { session: FocusSession }) {
  // The name serves as the key and also decides what Remove filters out, so it must be unique
  // within the list. customMcpServer ensures this for additions by refusing a name that is already
  // taken.
  return mcpServers.map((server) => (
    <div
      key={server.name}
      className="flex items-center gap-2 rounded-control bg-surface-2 py-0.5 pr-1 pl-2.5"
    >
      <span className="min-w-0 flex-1 font-mono text-label wrap-anywhere">{mcpServerText(server)}</span>
      <IconButton
        label="Remove"
        size="sm"
        onClick={() =>
          chooseSetup(id, { mcpServers: mcpServers.filter((other) => other.name !== server.name) })
        }
      >
        ×
      </IconButton>
    </div>
  ));
}

function NewServer({ session: { id, mcpServers } }: { session: FocusSession }) {
  // Only the transport is component state, so it starts at stdio again after a remount, whereas
  // the typed texts are looked up by their keys.
  const [transport, setTransport] = useState<FocusMcpServer["transport"]>("stdio");
  const isHttp = transport === "http";
  // The keys begin with the same "focus", id and space that howToLeave passes to hasUnsentText, so
  // a half-typed server counts as writing when the user leaves an unsaved session. Keep that
  // beginning if you rename them. The command and the address have separate keys, so switching the
  // transport shows the text typed for that one.
  const textKeys = {
    name: `focus ${id} mcp name`,
    stdio: `focus ${id} mcp command${SECRET}`,
    http: `focus ${id} mcp url${SECRET}`,
  };
  const name = useUnsentText(textKeys.name);
  const target = useUnsentText(textKeys[transport]);
  // Worked out anew on each render, and null disables the Add button. For stdio, the target "npx
  // -y tool" becomes the command "npx" with the arguments "-y" and "tool"; for http, the whole
  // trimmed text is the address.
  const server = customMcpServer({ name, transport, target }, mcpServers);
  const add = async () => {
    if (!server) return;
    try {
      // Waits for the save before any text is cleared. If it fails, the function returns after the
      // notice, and the name and target stay in their fields for another attempt.
      await changeSetup(id, { mcpServers: [...mcpServers, server] });
    } catch (error) {
      return showToast(errorSentence(error), "error");
    }
    forgetSentText(textKeys.name, name);
    // Both targets are emptied, whichever transport was added, so text typed under the other
    // transport goes as well.
    keepUnsentText(textKeys.stdio, "");
    keepUnsentText(textKeys.http, "");
  };
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Input
        value={name}
        placeholder="name"
        aria-label="Name of the new server"
        onChange={(event) => keepUnsentText(textKeys.name, event.target.value)}
        className="w-28! flex-1"
      />
      <span className="w-24">
        <Select
          value={transport}
          aria-label="Transport"
          onChange={({ target: { value } }) => setTransport(value === "http" ? "http" : "stdio")}
        >
          <option value="stdio">stdio</option>
          <option value="http">http</option>
        </Select>
      </span>
      <Input
        value={target}
        placeholder={isHttp ? "http://host:port/mcp" : "command and args (space separated)"}
        aria-label={isHttp ? "Address" : "Command"}
        spellCheck={false}
        onChange={(event) => keepUnsentText(textKeys[transport], event.target.value)}
        className="basis-full font-mono"
      />
      <Button type="button" disabled={!server} onClick={() => void add()}>
        Add
      </Button>
    </div>
  );
}
