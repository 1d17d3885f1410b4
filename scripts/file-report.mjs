import { writeFileSync } from "node:fs";

/** A reporter of the test runner: writes down how each test file fared, where `FILE_REPORT` says. */
export default class FileReport {
  onTestRunEnd(modules, errors) {
    const files = modules.map((module) => ({
      path: module.moduleId,
      project: module.project.name,
      passed: [...module.children.allTests("passed")].length,
      failed: [...module.children.allTests("failed")].length,
      // One whose process was killed stays pending, and an error that nobody caught fails no test.
      isFine:
        ["passed", "skipped"].includes(module.state()) &&
        !errors.some((error) => error.VITEST_TEST_PATH === module.moduleId),
    }));
    const killed = modules.filter((module) => module.state() === "pending");
    const ofNoFile = errors.filter((error) => !error.VITEST_TEST_PATH);
    // For each process that was killed there is one.
    const hasOtherErrors = ofNoFile.length > killed.length;
    writeFileSync(process.env.FILE_REPORT, JSON.stringify({ files, hasOtherErrors }));
  }
}
