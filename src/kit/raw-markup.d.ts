/** Lets tests import the markup of a page as text. */
declare module "*.html?raw" {
  const markup: string;
  export default markup;
}
