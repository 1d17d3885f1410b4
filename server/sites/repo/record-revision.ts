/** A client's feedback on a design, as the shared design repository keeps it. */
export interface DesignRevision {
  clientSlug: string;
  designSlug: string;
  feedbackId: string;
  feedbackBody: string;
  designTitle: string;
  version: number | null;
}

/** Whether it was recorded: not while this machine has no copy of the shared repository. */
export async function recordDesignRevision(_revision: DesignRevision): Promise<boolean> {
  return false;
}
