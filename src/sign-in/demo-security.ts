/*
 * Mounts the security page with a lifetime that is tied to the page first.
 */
import { serveByEar } from "../forms/by-ear";
import { createLifetime, endWithPage } from "../kit/lifetime";
import { mountSecurityPage } from "./security-page";

const life = createLifetime();
endWithPage(life);
serveByEar();
void mountSecurityPage(life);
