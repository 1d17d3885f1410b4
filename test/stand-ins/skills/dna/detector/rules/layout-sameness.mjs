/**
 * Splitting at "<section" gives one piece more than there are sections.
 */
export const fingerprintYaml = (html, { slug, client }) =>
  `  - slug: ${slug}\n    client: ${client}\n    sections: ${html.split("<section").length - 1}\n`;
