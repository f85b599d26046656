#pragma once

// Tells screen readers what our controls are, what state they are in and how to use them. Once for the application.
void installAccessibility();
