/*
 * Requests the other addresses of a site and passes them just for a 301 to an accepted target.
 * Each check builds its URLs from the scope, lets `leadsTo` compare the location and words a miss
 * with `describeAnswer`.
 */
import { wwwTwin } from "../site-scope.js";
import { describeAnswer, fail, type LaunchCheck, leadsTo, ok } from "./check-line.js";

export const checkPermanentRedirects: LaunchCheck = async ({ net, scope: { domain, home } }) => {
  const url = `http://${domain}/`;
  const answer = await net.fetch(url);
  if (leadsTo(answer, home)) return [ok("https-redirect", `${url} 301 to ${home}.`)];
  return [fail("https-redirect", `${url} ${describeAnswer(answer)}, not a 301 to ${home}.`)];
};

/** Checks that the site's other names redirect to its main address. */
export const checkWwwRedirects: LaunchCheck = async ({ net, scope: { domain, home, aliases } }) => {
  const twin = wwwTwin(domain);
  // Recorded aliases replace the guessed twin; they aren't added to it.
  const names = aliases.length > 0 ? aliases : twin ? [twin] : [];
  if (names.length === 0)
    return [ok("www-redirect", `no aliases, and ${domain} is not an apex or www name; nothing to check.`)];
  // An http name may go to its own https address first, because that address is requested here as
  // well and must lead straight home.
  const checks = names.flatMap((name) => [
    { url: `https://${name}/`, targets: [home] },
    { url: `http://${name}/`, targets: [home, `https://${name}/`] },
  ]);
  const answers = await Promise.all(checks.map(({ url }) => net.fetch(url)));
  // `Promise.all` keeps the order, so the index pairs each answer with its check.
  const misses = checks.flatMap(({ url, targets }, index) => {
    const answer = answers[index];
    if (!answer || leadsTo(answer, ...targets)) return [];
    return [fail("www-redirect", `${url} ${describeAnswer(answer)}, not a 301 to ${home}.`)];
  });
  if (misses.length > 0) return misses;
  return [ok("www-redirect", `${checks.map(({ url }) => url).join(" and ")} 301 to ${home}.`)];
};
