import type { Card } from "../../../common/records/board.js";
import type { CloudAccess } from "../../store/context.js";

export async function prepareSiteBranch(
  _repo: string,
  _card: Readonly<Card>,
  _cloud: CloudAccess | null,
): Promise<void> {}
