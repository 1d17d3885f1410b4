import { z } from "zod";
import { isObject } from "../../../common/json.js";

/** The values that a form's fields had when the user started editing, for `mergeEdits`. */
export const beganSchema = z.custom<object>(isObject).optional();
