/** A page as text, for tests of its script. */
declare module "*.html?raw" {
  const markup: string;
  export default markup;
}
