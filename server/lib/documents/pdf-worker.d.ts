/** Described by no types; only handed on. */
declare module "pdfjs-dist/legacy/build/pdf.worker.mjs";
