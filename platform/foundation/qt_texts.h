#pragma once

// Has Qt say its own texts, such as the menu of a text field, in the application's language. Once there is an
// application.
void localizeQt();
