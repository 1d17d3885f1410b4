import { z } from "zod";
import { isObject } from "../../../common/json.js";

/** What the fields of a form held when their editing began, for `mergeEdits`. */
export const beganSchema = z.custom<object>(isObject).optional();
