import { serveByEar } from "../forms/by-ear";
import { prepareAndroidUpdate } from "./android-update";

serveByEar();
void prepareAndroidUpdate();
