import { tellFieldRules } from "../forms/field-rules";
import { startAccountPage } from "./account-page";

tellFieldRules();
void startAccountPage();
