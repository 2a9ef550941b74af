/*
 * Draws the iPhone steps on a page without an unfolding button, then calls `showWaiting`.
 */
import { showWaiting } from "../kit/show-waiting";
import { renderIosSteps } from "./iphone-steps";

const part = (id: string) => document.getElementById(id) as HTMLElement;

renderIosSteps({ status: part("installStatus"), help: part("installHelp") });
showWaiting();
