import { rpc } from "../../kit/rpc.js";

export function useColumns(slug: string) {
  return rpc.board.getColumns.useQuery({ slug }).data;
}
