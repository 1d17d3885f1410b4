export { ProjectSetupWizard, type ProjectSetupWizardProps } from "./add-project/project-setup-wizard.js";
