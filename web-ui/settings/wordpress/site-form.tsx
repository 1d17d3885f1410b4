/*
 * Draws the inputs for one WordPress site and keeps no state: the values come in through `fields`,
 * and an edit goes out through `onChange` as an object with just the changed key. The caller has
 * to merge that change and pass the fields back, or the typed text doesn't appear. The auth method
 * decides whether the SSH alias or the host, port, username and password are shown. The port's
 * error comes from `portProblem`, and saving is left to the caller.
 */
import type { InputHTMLAttributes } from "react";
import { MAX_SITE_NAME } from "../../../common/field-limits.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { Select } from "../../kit/select.js";
import { portProblem, type SiteFields } from "./site-fields.js";

interface SiteFormProps {
  fields: SiteFields;
  /**
   * True for a site that isn't stored yet. It has no password to keep, so both password fields
   * then get a plain label and an example as their placeholder.
   */
  isNew: boolean;
  disabled: boolean;
  onChange: (change: Partial<SiteFields>) => void;
}

/**
 * Goes into the placeholder, not into the value. The field stays blank, so these dots aren't saved
 * as a password.
 */
const KEPT = "••••••••";
/**
 * Columns are at least 14rem wide and wrap when space is short. The `min` with 100% keeps a column
 * from overflowing a container narrower than that.
 */
const columns = "grid grid-cols-[repeat(auto-fit,minmax(min(14rem,100%),1fr))] gap-4";

export function SiteForm({ fields, isNew, disabled, onChange }: SiteFormProps) {
  // Binds an input to one key of the fields. Props written after the spread win: that is how the
  // description turns spell checking back on and `password` replaces `autoComplete`.
  const text = (key: keyof SiteFields): InputHTMLAttributes<HTMLInputElement> => ({
    value: fields[key],
    disabled,
    autoComplete: "off",
    autoCapitalize: "none",
    spellCheck: false,
    // The computed key keeps the change partial: typing "a" into the host sends `{ host: "a" }`.
    onChange: ({ target }) => onChange({ [key]: target.value }),
  });
  // With any other `autoComplete`, the browser would offer the user's own passwords.
  const password = (key: "password" | "wpAppPassword", placeholder: string) => ({
    ...text(key),
    type: "password",
    autoComplete: "new-password",
    placeholder: isNew ? placeholder : KEPT,
  });
  const secretLabel = (label: string) => (isNew ? label : `${label} (leave blank to keep)`);
  // Switching the auth method sends only `authMethod`, so texts typed for the other method aren't
  // cleared here. They do no harm when saving, because `recordOf` takes only those of the chosen
  // method.
  return (
    <div className="flex flex-col gap-5 pb-2">
      <div className={columns}>
        <Field label="Name">
          <Input {...text("name")} maxLength={MAX_SITE_NAME} placeholder="acme-prod" />
        </Field>
        <Field label="Site URL">
          <Input {...text("siteUrl")} inputMode="url" placeholder="https://acme.example" />
        </Field>
      </div>
      <Field label="Auth method">
        <Select
          value={fields.authMethod}
          disabled={disabled}
          onChange={({ target }) =>
            onChange({ authMethod: target.value === "ssh-alias" ? "ssh-alias" : "password" })
          }
        >
          <option value="password">Host + username + password</option>
          <option value="ssh-alias">SSH alias (key-based)</option>
        </Select>
      </Field>
      {fields.authMethod === "ssh-alias" ? (
        <Field label="SSH alias" hint="Must match an SSH entry configured for the project on your machine.">
          <Input {...text("sshAlias")} placeholder="prod" />
        </Field>
      ) : (
        <div className={columns}>
          <Field label="Host">
            <Input {...text("host")} placeholder="ssh.acme.example" />
          </Field>
          <Field label="Port (optional)" error={portProblem(fields)}>
            <Input {...text("port")} inputMode="numeric" placeholder="22" />
          </Field>
          <Field label="Username">
            <Input {...text("username")} placeholder="deploy" />
          </Field>
          <Field label={secretLabel("Password")}>
            <Input {...password("password", "site password")} />
          </Field>
        </div>
      )}
      <div className={columns}>
        <Field label="wp-cli alias (optional)">
          <Input {...text("wpcliAlias")} placeholder="@prod" />
        </Field>
        <Field label="Description (optional)">
          <Input {...text("description")} spellCheck autoCapitalize="sentences" placeholder="Production" />
        </Field>
      </div>
      <fieldset className="min-w-0 border-t border-hairline pt-4">
        <legend className="pr-3 text-label font-semibold text-muted">WordPress (riroraz MCP)</legend>
        <div className={columns}>
          <Field label="WP Username">
            <Input {...text("wpUsername")} maxLength={MAX_SITE_NAME} placeholder="wp_admin" />
          </Field>
          <Field label={secretLabel("WP Application Password")}>
            <Input {...password("wpAppPassword", "xxxx xxxx xxxx xxxx")} />
          </Field>
          <Field label="Mode" hint="Read-only blocks riroraz write tools until you switch to Full.">
            <Select
              value={fields.wpMode}
              disabled={disabled}
              onChange={({ target }) => onChange({ wpMode: target.value === "full" ? "full" : "readonly" })}
            >
              <option value="readonly">Read-only</option>
              <option value="full">Full (allow writes)</option>
            </Select>
          </Field>
        </div>
      </fieldset>
    </div>
  );
}
