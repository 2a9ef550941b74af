/** People come to the plan from the list of what the app can do: Back leads there again. */
window.quilbaBack = async () => location.assign("/app#features");
