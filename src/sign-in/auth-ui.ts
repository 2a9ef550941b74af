import { startAccountPage } from "./account-page";

startAccountPage();
