import { useRef } from "react";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { clientLabel } from "./client-options.js";
import { useClientOptions } from "./use-client-options.js";

/**
 * Returns a function that asks once before a design that was made for one client is published for another. The function
 * returns true if the design may be published.
 */
export function useOtherClientQuestion(madeFor: string | undefined): (client: string) => Promise<boolean> {
  const { options } = useClientOptions();
  const confirmed = useRef(madeFor);
  const nameOf = (slug: string) => {
    const option = options?.find(({ client_slug }) => client_slug === slug);
    return option ? clientLabel(option) : slug;
  };
  return async (client) => {
    if (!madeFor || client === madeFor || client === confirmed.current) return true;
    const [from, to] = [nameOf(madeFor), nameOf(client)];
    const isMeant = await confirmDialog(
      `This design was made for ${from}. ${to} will see it at their address.`,
      {
        title: `Publish for ${to}?`,
        confirmLabel: `Publish for ${to}`,
      },
    );
    if (isMeant) confirmed.current = client;
    return isMeant;
  };
}
