const Command = ({ children }: { children: string }) => (
  <code className="rounded-control bg-surface-2 px-1.5 py-0.5 font-mono text-label select-all">
    {children}
  </code>
);

/** Explains how to set up the team's own cloud. */
export function SetupInstructions() {
  return (
    <section className="rounded-card border border-hairline p-4" aria-label="Setup Instructions">
      <h5 className="font-semibold">Setup Instructions</h5>
      <ol className="mt-2 flex list-decimal flex-col gap-1.5 pl-5 marker:text-faint">
        <li>
          Install Wrangler: <Command>npm install -g wrangler && wrangler login</Command>
        </li>
        <li>
          Go to the product repository's <Command>cloud/</Command> directory and deploy the Worker:{" "}
          <Command>cd cloud && wrangler deploy</Command>
        </li>
        <li>
          Create the D1 database: <Command>wrangler d1 create kelvaro-voxbury</Command>, then{" "}
          <Command>wrangler d1 execute kelvaro-voxbury --file=schema.sql</Command>
        </li>
        <li>
          Create the R2 bucket: <Command>wrangler r2 bucket create kelvaro-voxbury</Command>
        </li>
        <li>
          Copy the Workers URL from the deploy output and paste it below. Generate an API token for your team
          in the Worker's admin, then each team member enters their token below.
        </li>
      </ol>
      <p className="mt-3 text-muted">
        Full docs: <Command>cloud/README.md</Command> in the product repository.
      </p>
    </section>
  );
}
