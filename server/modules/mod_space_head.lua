-- Lets whoever knows the master password delete any cabin of this server.

local st = require "util.stanza";
local jid = require "util.jid";

local SPACE_NS = "urn:orvanta:space:0";
local password = assert(module:get_option_string("space_master_password"), "no master password");
local muc = module:depends("muc");

module:hook("iq-set/host/" .. SPACE_NS .. ":space", function (event)
	local origin, stanza = event.origin, event.stanza;
	local space = stanza:get_child("space", SPACE_NS);
	if space:get_child_text("secret") ~= password then
		origin.send(st.error_reply(stanza, "auth", "not-authorized"));
		return true;
	end
	if space.attr.action == "destroy" then
		local room = muc.get_room_from_jid(jid.bare(space.attr.room or ""));
		if not room then
			origin.send(st.error_reply(stanza, "cancel", "item-not-found"));
			return true;
		end
		room:destroy(nil, space:get_child_text("reason"));
	end
	origin.send(st.reply(stanza));
	return true;
end);
