import { prepareAndroidUpdate } from "./android-update";

void prepareAndroidUpdate();
