import { createLifetime, endWithPage } from "../kit/lifetime";
import { mountSecurityPage } from "./security-page";

const life = createLifetime();
endWithPage(life);
void mountSecurityPage(life);
