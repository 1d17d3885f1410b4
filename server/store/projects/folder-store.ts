/*
 * Keeps the folders as one flat list in a JSON file, where each folder points to its parent and
 * has a position among its siblings. Nothing is cached: reads load the file, and the methods that
 * edit single folders pass a callback to one shared helper, which hands it the current list and
 * stores the result. Checks that depend on other folders run inside that callback, on the same
 * data that is about to be changed. A failed check throws there, before a new list is returned.
 */
import { randomBytes } from "node:crypto";
import type { Folder } from "../../../common/records/project.js";
import { readStateFile, UNCHANGED, updateJsonFile, writeJsonFile } from "../json-file.js";
import { getFoldersPath } from "../paths.js";
import { inOrder, nextPosition } from "./order.js";

interface FolderFile {
  folders: Folder[];
}

/** The sidebar's tree of folders. Each project's `meta.json` says which folder it is in. */
export class FolderStore {
  async read(): Promise<FolderFile> {
    const { value } = await readStateFile<Partial<FolderFile>>(getFoldersPath());
    // Keeps the file's other fields, so that a caller can pass the result back to write without
    // losing them.
    return { ...value, folders: foldersOf(value) };
  }

  /**
   * Replaces the whole file without checking parents or circles. Fields that the caller leaves out
   * are lost.
   */
  async write(file: FolderFile): Promise<void> {
    await writeJsonFile(getFoldersPath(), file);
  }

  async list(): Promise<Folder[]> {
    return (await this.read()).folders.sort(inOrder);
  }

  async get(id: string): Promise<Folder | null> {
    return find((await this.read()).folders, id) ?? null;
  }

  async create(name: string, parentId: string | null = null): Promise<Folder> {
    const now = new Date().toISOString();
    // The position is a placeholder until the siblings are known, inside the callback. A blank
    // name throws here, before the file is touched.
    const folder: Folder = {
      id: randomBytes(8).toString("hex"),
      name: requireName(name),
      parentId,
      position: 0,
      createdAt: now,
      updatedAt: now,
    };
    await changeFolders((folders) => {
      requireParent(folders, parentId);
      folder.position = nextPosition(folders.filter(isIn(parentId)));
      return [...folders, folder];
    });
    return folder;
  }

  /** Moves a folder into another one. Puts it after the folders that are already there, or at the given position. */
  async setParent(id: string, parentId: string | null, position?: number): Promise<Folder> {
    // The check for descendants would refuse this too, but with a less fitting message.
    if (id === parentId) throw new Error("Cannot move a folder into itself");
    const folders = await changeFolders((all) => {
      const folder = existing(all, id);
      requireParent(all, parentId);
      // The path contains the new parent and all its ancestors. Moving top into low gives top,
      // mid, low, which includes top, so the move would create a circle. Comparing objects works
      // because both come from the same list.
      if (pathTo(all, parentId).includes(folder)) {
        throw new Error("Cannot move a folder into one of its own descendants");
      }
      // Leaves out the folder itself, which may already be in this parent. Otherwise it would be
      // counted twice when it is inserted again.
      const siblings = all.filter(isIn(parentId)).filter((other) => other !== folder);
      folder.parentId = parentId;
      if (position === undefined) {
        folder.position = nextPosition(siblings);
        folder.updatedAt = new Date().toISOString();
      } else {
        // The siblings are a filtered copy, so sorting and splicing don't reorder the stored list.
        // Moving mid2 to 0 beside mid gives mid2 0 and mid 1. A position past the end puts the
        // folder last.
        const order = siblings.sort(inOrder);
        order.splice(position, 0, folder);
        renumber(order);
      }
      return all;
    });
    return existing(folders, id);
  }

  async reorder(parentId: string | null, ids: readonly string[]): Promise<void> {
    await changeFolders((folders) => {
      // All ids are checked before the first position changes. Pass all folders of the parent:
      // those left out keep their old position, which may then equal a new one.
      const order = ids.map((id) => {
        const folder = existing(folders, id);
        if (isIn(parentId)(folder)) return folder;
        throw new Error(`Folder "${id}" parentId mismatch (expected ${parentId})`);
      });
      renumber(order);
      return folders;
    });
  }

  async rename(id: string, name: string): Promise<Folder> {
    // Checked first, so a blank name is reported even if the folder doesn't exist.
    const newName = requireName(name);
    const folders = await changeFolders((all) => {
      const folder = existing(all, id);
      folder.name = newName;
      folder.updatedAt = new Date().toISOString();
      return all;
    });
    return existing(folders, id);
  }

  /**
   * Removes a folder, and moves the folders inside it up by one level. The caller must also move the folder's projects
   * up.
   */
  async remove(id: string): Promise<{ removedId: string; reparentedTo: string | null }> {
    let reparentedTo: string | null = null;
    await changeFolders((folders) => {
      const folder = find(folders, id);
      // An unknown folder is no error, so removing one twice does no harm. The second call reports
      // null as the new parent.
      if (!folder) return UNCHANGED;
      reparentedTo = folder.parentId ?? null;
      const updatedAt = new Date().toISOString();
      // Only direct children change, since deeper folders still point to a parent that remains.
      // Positions stay as they are, so a child can share one with a folder already at the new
      // level.
      for (const child of folders.filter(isIn(id)))
        Object.assign(child, { parentId: reparentedTo, updatedAt });
      return folders.filter((other) => other !== folder);
    });
    return { removedId: id, reparentedTo };
  }

  /** Returns the folders from the top down to this one. */
  async breadcrumb(id: string | null): Promise<Folder[]> {
    return pathTo((await this.read()).folders, id);
  }
}

/** Changes the folders, and returns them as they are stored afterwards. */
async function changeFolders(change: (folders: Folder[]) => Folder[] | typeof UNCHANGED): Promise<Folder[]> {
  const { value } = await updateJsonFile<Partial<FolderFile>>(getFoldersPath(), (current) => {
    const folders = change(foldersOf(current));
    // Spreading the current content keeps fields that this code doesn't know.
    return folders === UNCHANGED ? UNCHANGED : { ...current, folders };
  });
  return foldersOf(value);
}

function foldersOf(file: Partial<FolderFile> | null): Folder[] {
  // A missing file or one without a list of folders counts as an empty tree.
  return Array.isArray(file?.folders) ? file.folders : [];
}

function find(folders: readonly Folder[], id: string): Folder | undefined {
  return folders.find((folder) => folder.id === id);
}

function existing(folders: readonly Folder[], id: string): Folder {
  const folder = find(folders, id);
  if (!folder) throw new Error(`Folder "${id}" not found`);
  return folder;
}

function requireParent(folders: readonly Folder[], parentId: string | null): void {
  // Null means the top level, which needs no folder to exist.
  if (parentId !== null && !find(folders, parentId)) throw new Error(`Parent folder "${parentId}" not found`);
}

function requireName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw new Error("Folder name is required");
  return trimmed;
}

function isIn(parentId: string | null): (folder: Folder) => boolean {
  // An absent parentId counts as null, so such a folder is at the top level.
  return (folder) => (folder.parentId ?? null) === parentId;
}

/**
 * Numbers the folders from 0 without gaps, changing the objects themselves. All get the same time,
 * even those whose position stays the same.
 */
function renumber(order: readonly Folder[]): void {
  const updatedAt = new Date().toISOString();
  for (const [position, folder] of order.entries()) Object.assign(folder, { position, updatedAt });
}

/**
 * Returns the folders from the top down to this one. Stops at a folder that it has already met, in case the file
 * contains a circle.
 */
function pathTo(folders: readonly Folder[], id: string | null): Folder[] {
  const path: Folder[] = [];
  for (let next = id; next !== null; ) {
    const folder = find(folders, next);
    // Also ends at an id without a folder, so an unknown start gives an empty path. In a circle
    // low, mid, top, low, starting at mid gives low, top, mid.
    if (!folder || path.includes(folder)) break;
    path.unshift(folder);
    next = folder.parentId ?? null;
  }
  return path;
}
