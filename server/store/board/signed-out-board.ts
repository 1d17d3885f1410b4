import { TOKEN_NEEDED } from "../../../common/cloud-token.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { BoardStore } from "./board-store.js";

/**
 * Returns a store that replaces a board in the team cloud while this machine has no token for it. It refuses
 * everything. With the project's empty local board instead, all cards would seem lost and their agents would be
 * stopped.
 */
export function signedOutBoard(slug: string): BoardStore {
  const refuse = async (): Promise<never> => {
    throw new RpcError("PRECONDITION_FAILED", TOKEN_NEEDED);
  };
  return {
    slug,
    signedOut: true,
    getColumns: refuse,
    addColumn: refuse,
    reorderColumns: refuse,
    removeColumn: refuse,
    renameColumn: refuse,
    createCard: refuse,
    getCards: refuse,
    getCard: refuse,
    moveCard: refuse,
    deleteCard: refuse,
    updateCard: refuse,
    changeNotes: refuse,
    changeTexts: refuse,
    reorderCards: refuse,
    trashCard: refuse,
    emptyTrash: refuse,
    getDependencies: refuse,
    addDependency: refuse,
    removeDependency: refuse,
    hasUnmetDependencies: refuse,
  };
}
