/*
 * Stores review comments, their attached files and the reviewed live sites in memory, and answers
 * the HTTP requests about them. New comments go through `write`, whether it is called directly or
 * by the route that posts as the team. A comment that starts a thread has a null `thread_root_id`,
 * and its replies carry the id of that root. A comment belongs to a live site if its
 * `design_card_id` is `site:` followed by the site's id. Reply counts and the open and resolved
 * counts of sites aren't stored but worked out for each answer.
 */
import { randomUUID } from "node:crypto";
import type { CloudHandler, CloudReply, Route } from "./cloud-http.js";

type Row = Record<string, unknown>;

/**
 * Has the ids of both the comment and the thread's root, so that the files of a whole thread can
 * be found without going through the comments.
 */
interface ReviewFileRow {
  id: string;
  name: string;
  comment_id: string;
  thread_id: string;
  bytes: Uint8Array;
}

/** What clients wrote about designs and live sites. */
export interface CloudReviews {
  /**
   * Deleting replaces this array, and likewise `files` and `sites`. Read them from the object each
   * time, because a reference that was kept would go stale.
   */
  comments: Row[];
  /** Null for a team cloud without reviews of live sites. */
  sites: Row[] | null;
  files: ReviewFileRow[];
  /** Adds a comment, as a client does on a review page, and returns its id. Any field may have any value. */
  write(comment: Row, files?: Record<string, string | Uint8Array>): string;
}

export function newCloudReviews(): CloudReviews {
  const reviews: CloudReviews = {
    comments: [],
    sites: [],
    files: [],
    write(comment, files = {}) {
      const id = randomUUID();
      // The given comment is spread last and overrides any default, even the id. A field that is
      // present but undefined overrides its default too.
      const row: Row = {
        ...{ id, thread_root_id: null, status: "active", version: 1, client_slug: "acme" },
        ...{ author_kind: "client", author_name: "Anna", author_email: null, body: "", page_url: null },
        ...{ loc_selector: null, loc_element_text: null, loc_x: null, loc_y: null },
        ...{ viewport_w: 1440, viewport_h: 900, created_at: new Date().toISOString(), ...comment },
      };
      reviews.comments.push(row);
      for (const [name, content] of Object.entries(files)) {
        // The ids come from the finished row, because the comment may have brought its own. Files
        // of a root get that root's id as `thread_id`, and files of a reply get the id of the root
        // it answers.
        reviews.files.push({
          ...{ id: randomUUID(), name, bytes: Buffer.from(content) },
          ...{ comment_id: String(row.id), thread_id: String(row.thread_root_id ?? row.id) },
        });
      }
      return String(row.id);
    },
  };
  return reviews;
}

const MISSING: CloudReply = { status: 404, json: { error: "Not found" } };
const OK: CloudReply = { json: { ok: true } };

export function reviewRoutes(reviews: CloudReviews): [Route, CloudHandler][] {
  // Builds what clients see of a comment. Files are listed with their size only; their content is
  // served by a route of its own.
  const shown = (comment: Row) => ({
    ...comment,
    reply_count: reviews.comments.filter(({ thread_root_id }) => thread_root_id === comment.id).length,
    files: reviews.files
      .filter(({ comment_id }) => comment_id === comment.id)
      .map(({ id, name, bytes }) => ({ id, name, bytes: bytes.length })),
  });
  // Also gives undefined if `sites` is null, so the routes that use it answer 404 both for an
  // unknown site and for a cloud without sites.
  const siteOf = (id: string | undefined) => reviews.sites?.find((site) => site.id === id);
  const counted = (site: Row) => {
    // Only roots count as requests, not the replies to them. Any status other than "active" counts
    // as resolved: of 5 roots with 3 active, 3 are open and 2 resolved.
    const requests = reviews.comments.filter(
      ({ design_card_id, thread_root_id }) => design_card_id === `site:${site.id}` && thread_root_id === null,
    );
    const open = requests.filter(({ status }) => status === "active").length;
    return { ...site, open_count: open, resolved_count: requests.length - open };
  };
  return [
    [
      "GET /api/review-comments",
      ({ query: { projectSlug, designCardId, version } }) => ({
        json: reviews.comments
          .filter((row) => row.project_slug === projectSlug && row.design_card_id === designCardId)
          .filter((row) => String(row.version) === version)
          .map(shown),
      }),
    ],
    [
      "GET /api/review-comments/active",
      ({ query: { status } }) => ({
        json: reviews.comments
          .filter((row) => row.thread_root_id === null && (status === "all" || row.status === status))
          .map(shown),
      }),
    ],
    [
      "POST /api/review-comments",
      ({ body }) => {
        // The default for `threadRootId` matters: other routes recognise a root by a strict
        // comparison with null, so undefined would hide the comment from them. Fields in `more`
        // are stored under the names they were sent with.
        const { projectSlug, clientSlug, designCardId, threadRootId = null, pageUrl, ...more } = Object(body);
        const id = reviews.write({
          ...{ project_slug: projectSlug, client_slug: clientSlug, design_card_id: designCardId },
          ...{ thread_root_id: threadRootId, page_url: pageUrl, author_kind: "team", author_name: "Bo" },
          ...more,
        });
        return { status: 201, json: { id } };
      },
    ],
    [
      "PATCH /api/review-comments/*",
      ({ body }, id) => {
        const comment = reviews.comments.find((row) => row.id === id);
        if (!comment) return MISSING;
        comment.status = Object(body).status;
        return OK;
      },
    ],
    [
      "DELETE /api/review-comments/*",
      (_, id) => {
        // Removing a root takes its replies along. An unknown id changes nothing and is still
        // answered with OK.
        reviews.comments = reviews.comments.filter((row) => row.id !== id && row.thread_root_id !== id);
        // For a root, `thread_id` also catches the files of its replies. For a single reply, only
        // `comment_id` matches, so the rest of the thread keeps its files.
        reviews.files = reviews.files.filter((file) => file.comment_id !== id && file.thread_id !== id);
        return OK;
      },
    ],
    [
      "GET /api/review-files",
      ({ query }) => {
        // The ids are compared with threads, not with single comments. The id of a root therefore
        // also brings the files of its replies, while the id of a reply finds nothing.
        const ids = (query.commentIds ?? "").split(",");
        const files = reviews.files.filter(({ thread_id }) => ids.includes(thread_id));
        return { json: files.map(({ bytes, ...file }) => ({ ...file, bytes: bytes.length })) };
      },
    ],
    [
      "GET /api/review-files/*",
      (_, id) => {
        const file = reviews.files.find((one) => one.id === id);
        const headers = { "content-type": "application/octet-stream" };
        return file ? { bytes: file.bytes, headers } : MISSING;
      },
    ],
    [
      "DELETE /api/review-files/*",
      (_, id) => {
        reviews.files = reviews.files.filter((file) => file.id !== id);
        return OK;
      },
    ],
    [
      "GET /api/review-sites",
      () => (reviews.sites ? { json: { sites: reviews.sites.map(counted) } } : MISSING),
    ],
    [
      "POST /api/review-sites",
      ({ body }) => {
        const { url, name, projectSlug, newProjectName, avoidSlugs = [] } = Object(body);
        // A given project slug is used as it is. Otherwise the slug is made from the new name,
        // where each run of other characters becomes one hyphen: "Big Shop & Co" gives
        // `big-shop-co`.
        let slug = projectSlug ?? String(newProjectName).trim().toLowerCase().replace(/\W+/g, "-");
        // Repeats until the slug is free. If `shop` and `shop-2` are both to be avoided, the
        // result is `shop-2-2`.
        while (!projectSlug && avoidSlugs.includes(slug)) slug += "-2";
        // Clients may send a bare `example.com/a`. The URL constructor throws without a scheme, so
        // https is put in front.
        const address = new URL(String(url).includes("://") ? url : `https://${url}`);
        const site: Row = {
          ...{ id: randomUUID(), name: name || address.hostname, token: randomUUID(), enabled: 1 },
          ...{ target_host: address.hostname, start_url: address.href, project_slug: slug },
        };
        reviews.sites?.push(site);
        return { status: 201, json: counted(site) };
      },
    ],
    [
      "PATCH /api/review-sites/*",
      ({ body }, id) => {
        const site = siteOf(id);
        if (!site) return MISSING;
        const { enabled, name } = Object(body);
        // Stored as 1 or 0, as in a new site. Fields that the body leaves out keep their values.
        if (enabled !== undefined) site.enabled = enabled ? 1 : 0;
        if (name !== undefined) site.name = name;
        return { json: counted(site) };
      },
    ],
    [
      "POST /api/review-sites/*/rotate",
      (_, id) => {
        const site = siteOf(id);
        if (!site) return MISSING;
        site.token = randomUUID();
        return OK;
      },
    ],
    [
      "DELETE /api/review-sites/*",
      (_, id) => {
        const isOfSite = ({ design_card_id }: Row) => design_card_id === `site:${id}`;
        // Has to be counted before the comments are removed below. Replies are deleted as well,
        // but the number in the answer covers roots only.
        const requests = reviews.comments.filter(
          (row) => isOfSite(row) && row.thread_root_id === null,
        ).length;
        reviews.comments = reviews.comments.filter((row) => !isOfSite(row));
        // Optional chaining gives undefined for a cloud without sites; this turns it back into the
        // null that the type asks for.
        reviews.sites = reviews.sites?.filter((site) => site.id !== id) ?? null;
        return { json: { requests } };
      },
    ],
    [
      "GET /api/review-sites/*/requests",
      (_, id) => ({
        json: reviews.comments.filter(({ design_card_id }) => design_card_id === `site:${id}`).map(shown),
      }),
    ],
  ];
}
