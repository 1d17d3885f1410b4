/** The size of a picture in CSS pixels. A PNG has twice as many pixels on each side. */
export const PICTURE_SIZE = { width: 1_600, height: 1_000 };
const PIXEL_RATIO = 2;

const SVG = "http://www.w3.org/2000/svg";

/** Elements that would be invisible in a picture, so they are left out. */
const UNSEEN =
  ".react-flow__handle, .react-flow__edge-interaction, [id^='react-flow__'], .react-flow__viewport-portal";

/** Control characters, and halves of emoji. A single one in a name would keep the whole picture from being drawn. */
const NOT_IN_XML = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu;

export type PictureFormat = "png" | "svg";

/**
 * Draws an element as a picture. Uses the page's style sheets, because copying the computed styles would take seconds.
 * Pauses between the steps, so that the page stays responsive.
 */
export async function drawPicture(element: HTMLElement, format: PictureFormat): Promise<Blob> {
  const svg = svgOf(element);
  if (format === "svg") return new Blob([svg], { type: "image/svg+xml" });
  await pause();
  const image = new Image();
  // With any other kind of URL, the browser wouldn't let us read the pixels.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await image.decode();
  await pause();
  const canvas = document.createElement("canvas");
  canvas.width = PICTURE_SIZE.width * PIXEL_RATIO;
  canvas.height = PICTURE_SIZE.height * PIXEL_RATIO;
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  await pause();
  return new Promise((done, fail) => {
    canvas.toBlob((blob) => (blob ? done(blob) : fail(new Error("The browser made no picture"))));
  });
}

function svgOf(element: HTMLElement): string {
  const { width, height } = PICTURE_SIZE;
  const picture = document.createElementNS(SVG, "svg");
  const root = document.documentElement;
  // Copy the palette: the style sheets depend on the root's class, and the colours are in its style.
  setAttributes(picture, { class: root.className, style: root.style.cssText });
  setAttributes(picture, { width, height, viewBox: `0 0 ${width} ${height}` });

  const style = document.createElementNS(SVG, "style");
  style.textContent = [...document.styleSheets].flatMap(rulesOf).join("\n");
  const frame = document.createElementNS(SVG, "foreignObject");
  setAttributes(frame, { width, height });
  const body = document.createElement("body");
  body.style.cssText = `width: ${width}px; height: ${height}px`;
  body.append(copyOf(element));
  frame.append(body);
  picture.append(style, frame);
  return new XMLSerializer().serializeToString(picture).replace(NOT_IN_XML, "");
}

function copyOf(element: HTMLElement): Node {
  const copy = element.cloneNode(true);
  if (!(copy instanceof HTMLElement)) return copy;
  for (const part of copy.querySelectorAll(UNSEEN)) part.remove();
  // Otherwise programs that clip each SVG element to its size would cut off the lines.
  for (const line of copy.querySelectorAll(".react-flow__edge-path")) {
    const layer = line.closest("svg");
    if (layer) setAttributes(layer, PICTURE_SIZE);
  }
  return copy;
}

function rulesOf(sheet: CSSStyleSheet): string[] {
  try {
    return [...sheet.cssRules].map(({ cssText }) => cssText);
  } catch {
    // Skip style sheets from other origins, such as those of browser extensions, because they can't be read.
    return [];
  }
}

function setAttributes(element: Element, attributes: Record<string, string | number>): void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
}

function pause(): Promise<void> {
  return new Promise((done) => setTimeout(done));
}
