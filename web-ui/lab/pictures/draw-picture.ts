/** In CSS pixels. Pictures made of pixels have twice as many on each side. */
export const PICTURE_SIZE = { width: 1_600, height: 1_000 };
const PIXEL_RATIO = 2;

const SVG = "http://www.w3.org/2000/svg";

/** What nobody sees in a picture. */
const UNSEEN =
  ".react-flow__handle, .react-flow__edge-interaction, [id^='react-flow__'], .react-flow__viewport-portal";

/** Control characters, and halves of emoji: one of them in a name, and nothing would be drawn. */
const NOT_IN_XML = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu;

export type PictureFormat = "png" | "svg";

/**
 * What an element shows, as a picture. The page's own styles draw it, so it needs none of the computed ones, which would
 * take seconds to copy. Between the steps the page has time for the user.
 */
export async function drawPicture(element: HTMLElement, format: PictureFormat): Promise<Blob> {
  const svg = svgOf(element);
  if (format === "svg") return new Blob([svg], { type: "image/svg+xml" });
  await pause();
  const image = new Image();
  // From any other kind of address the browser would not let the pixels be read.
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
  // The palette: the style sheets ask for the class, and the colours stand in the style.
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
  // Else a program that keeps to the size of each drawing cuts its lines off.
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
    // A browser extension's, from another address.
    return [];
  }
}

function setAttributes(element: Element, attributes: Record<string, string | number>): void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
}

function pause(): Promise<void> {
  return new Promise((done) => setTimeout(done));
}
