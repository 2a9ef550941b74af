import { startAccountPage } from "./account-page";

void startAccountPage();
