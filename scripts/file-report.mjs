import { writeFileSync } from "node:fs";

/** A reporter for the test runner. Writes the result of each test file to the path in `FILE_REPORT`. */
export default class FileReport {
  onTestRunEnd(modules, errors) {
    const files = modules.map((module) => ({
      path: module.moduleId,
      project: module.project.name,
      passed: [...module.children.allTests("passed")].length,
      failed: [...module.children.allTests("failed")].length,
      // A file without failed tests isn't always fine: it stays pending if its process was killed, and an uncaught
      // error doesn't fail any test.
      isFine:
        ["passed", "skipped"].includes(module.state()) &&
        !errors.some((error) => error.VITEST_TEST_PATH === module.moduleId),
    }));
    const killed = modules.filter((module) => module.state() === "pending");
    const ofNoFile = errors.filter((error) => !error.VITEST_TEST_PATH);
    // Each killed process causes one error without a file. If there are more such errors, something else has failed,
    // too.
    const hasOtherErrors = ofNoFile.length > killed.length;
    writeFileSync(process.env.FILE_REPORT, JSON.stringify({ files, hasOtherErrors }));
  }
}
