import { tellFieldRules } from "../forms/field-rules";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { mountSecurityPage } from "./security-page";

const life = createLifetime();
endWithPage(life);
tellFieldRules();
void mountSecurityPage(life);
