/** Beside the Save button of a form that holds something unsaved. */
export function UnsavedMark({ isShown }: { isShown: boolean }) {
  return isShown && <span className="text-label text-warn">Unsaved changes</span>;
}
