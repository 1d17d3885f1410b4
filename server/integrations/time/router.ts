import { z } from "zod";
import { procedure, router } from "../procedures.js";
import { cardDestinations } from "./time-destinations.js";

export const timeRouter = router({
  cardDestinations: procedure.input(z.object({ slug: z.string() })).query(() => cardDestinations()),
});
