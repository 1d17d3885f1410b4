/*
 * Renders `Traffic` to static markup with made-up hosts and checks the names, the counts and the
 * two notes.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { Traffic } from "./traffic-table.js";

const NOT_HOSTED = "No data for sites that Kelvaro does not host.";
const counts = { visits: 12345, pageViews: 2 };
const host = (siteId: string, hostname: string) => ({ siteId, hostname, last7: counts, last30: counts });
const acme = { id: "1", name: "Acme" };
const draw = (sites: (typeof acme)[], hosts: ReturnType<typeof host>[]) =>
  renderToStaticMarkup(<Traffic sites={sites} hosts={hosts} />);

it("names the site of each host, and says if a site has no data", () => {
  const drawn = draw([acme], [host("1", "acme.example"), host("1", "acme.test"), host("9", "gone.example")]);
  // Both hosts of site 1 carry its name. The hostnames are in lower case and don't match the
  // pattern.
  expect(drawn.match(/Acme/g)).toHaveLength(2);
  for (const text of ["acme.test", "gone.example", counts.visits.toLocaleString(), "estimates"])
    expect(drawn).toContain(text);
  // The unknown site 9 doesn't bring up the note, because only listed sites without a host count.
  expect(drawn).not.toContain(NOT_HOSTED);
  expect(draw([acme, { id: "2", name: "Joe's" }], [host("1", "acme.example")])).toContain(NOT_HOSTED);
  // Without hosts, the table and its note on estimates are left out.
  expect(draw([], [])).toContain(NOT_HOSTED);
  expect(draw([], [])).not.toContain("estimates");
});
