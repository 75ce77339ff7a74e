package ru.orvanta.messenger;

import com.getcapacitor.BridgeActivity;

/** Shows the client's page. The runtime finds the plugins among the packages by itself. */
public class MainActivity extends BridgeActivity {}
